import type { StudyDay } from '../engine/types.ts'

/** Study starts take a run and drop themselves when a newer one, or a new day, has begun: `const run = studyStart(); … if (!run()) return`. */
export declare const studyStart: () => () => boolean
export declare function currentStudyDay(time?: number): StudyDay
/** The day that the page shows; it changes for all lists together. */
export declare function processedStudyDay(): StudyDay
export declare function nextStudyDayBoundaryAt(time?: number): number
/** True when a new day has begun: yesterday's session is dropped. */
export declare function processCurrentStudyDay(time?: number): boolean
export declare function scheduleStudyDayBoundaryRefresh(time?: number): boolean
/** For a page that is hidden. */
export declare function cancelStudyDayBoundaryRefresh(): void
/** Call it when the page comes back and before studying. True when a new day has begun: what was asked for belongs to yesterday. */
export declare function refreshStudyDayOnForeground(time?: number): boolean
