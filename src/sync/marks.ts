import type { ContentMarkRow, ContentMarks } from '../cloud/rows.ts'
import type { ContentMark, ContentType } from '../engine/types.ts'

export declare function contentMarkCloudRow(type: ContentType, id: string, mark: ContentMark): ContentMarkRow
export declare function mergeRemoteMarks(rows?: Partial<ContentMarks> | null): void
