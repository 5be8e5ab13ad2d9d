import type { CloudSettingsRow, Remote } from '../cloud/rows.ts'

export declare function cloudSettingsRow(): CloudSettingsRow
export declare function mergeRemoteSettings(row: Remote<CloudSettingsRow>, accountChanged?: boolean): void
