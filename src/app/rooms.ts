/** Every room that opens when somebody enters, lowest first. What is always open stands in `app/features.ts`. */
export const doors = {
  // Each door is a function, so a room's module is loaded only when its door is first called;
  // later calls get the same module.
  private_library: () => import('../private_library/room.ts'),
  library: () => import('../library/room.ts'),
  study: () => import('../study/room.ts'),
  // The key is what a route's `room` names, not the folder: this one lies inside `study` and still
  // opens separately.
  distinction: () => import('../study/distinction/room.ts'),
  sync: () => import('../sync/room.ts'),
  dictionary: () => import('../dictionary/room.ts'),
  courses: () => import('../courses/room.ts'),
  practice: () => import('../practice/room.ts'),
  articles: () => import('../articles/room.ts'),
  printer: () => import('../dictation/printer/room.ts'),
  dictation: () => import('../dictation/room.ts'),
  classroom: () => import('../classroom/room.ts'),
  account: () => import('../account/room.ts'),
  platform: () => import('../platform/room.ts'),
  teaching: () => import('../teaching/room.ts'),
  assistant: () => import('../assistant/room.ts'),
}
