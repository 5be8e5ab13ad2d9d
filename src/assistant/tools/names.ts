import { isRecord } from '../../engine/loose.ts'
import { isUuid } from '../../engine/uuid.ts'
import type { Schema } from './schema.ts'
import type { ToolContext } from './tool.ts'

/** People and books may be named where a tool takes an id: a model that has to look the id up costs a request more. */

type Find = (context: ToolContext, name: string) => Promise<string>

/** How each kind is found by its name. Who knows the kind adds it. Those that aren't found are refused, or stay as they are and are refused as an id. */
export const finders: Partial<Record<NonNullable<Schema['names']>, Find>> = {}

/** The arguments with the ids of whom and what they name. */
export async function withIds<Args extends object>(args: Args, { properties = {} }: Schema, context: ToolContext): Promise<Args> {
  const found: Record<string, unknown> = {}
  for (const [field, { names }] of Object.entries(properties)) {
    const value = (args as Record<string, unknown>)[field]
    if (isRecord(value)) found[field] = await withIds(value, properties[field], context)
    const name = typeof value === 'string' ? value.trim() : ''
    const find = names && finders[names]
    if (find && name && !isUuid(name)) found[field] = await find(context, name)
  }
  return { ...args, ...found }
}
