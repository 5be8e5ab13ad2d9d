import type { Columns } from './progress-rows.ts'

export declare function mergeRemoteProgress(rows?: readonly Columns[] | null): void
export declare function mergeRemotePhraseProgress(rows?: readonly Columns[] | null): void
export declare function mergeRemoteUnmatchedProgress(rows?: readonly Columns[] | null): void
