/*
 * Gathers what the account has said about generated content: the rules for simple and full word
 * books, those for article imports, and the schema name that full entries carry. The rule for
 * simple books comes from the state in memory, while the one for full books is awaited from the
 * settings through `run`.
 */
import { importPrompt } from '../../../articles/import/import-rules.ts'
import { state } from '../../../core/state.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../../engine/items.ts'
import { completeWordbookPrompt } from '../../../library/import/import-prompts.ts'
import { getSettings } from '../../../private_library/settings.ts'
import { object } from '../schema.ts'
import { run, type ToolContext, tool } from '../tool.ts'

/** How the account wants full word books to be written. */
export const wordbookPrompt = async (context: ToolContext): Promise<string> =>
  completeWordbookPrompt((await run(context, () => getSettings())).rich_wordbook_prompt)

/** All that the account has said about how content is generated. */
export const generationPrompts = async (context: ToolContext) => ({
  simpleWordbook: state.settings.wordbookPrompt,
  completeWordbook: await wordbookPrompt(context),
  articleImport: importPrompt(),
  schema: COMPLETE_VOCABULARY_SCHEMA,
})

export const getGenerationPrompts = tool({
  name: 'get_generation_prompts',
  title: '读取生成规则',
  reads: true,
  description: '读取账号已保存的简易/完整词书生成提示词和文章导入规则，生成时沿用当前规则。',
  inputSchema: object({}),
  // The input schema is empty, so the arguments are ignored and only the context is passed on.
  work: (_, context) => generationPrompts(context),
})
