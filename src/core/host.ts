import { version } from '../../package.json'

/**
 * The application's own windows around this page: `QuilloraAndroid` on a phone, `QuilloraDesktop` on a computer. A browser has
 * neither. Every member can be missing: a host may be older than the page.
 */

type JsonText = string

/** Calls are answered at once. What takes longer is answered by an event of the window. */
export interface AndroidHost {
  /** `android` */
  platform?(): string
  toast?(message: string): void
  setSystemBars?(color: string, darkIcons: boolean): void

  // Learning data. `false`: refused.
  loadAppState?(): JsonText
  saveAppState?(state: JsonText): boolean
  /** `{ words, phrases, unmatched }`, each by content id. */
  loadLocalProgress?(ownerId: string): JsonText
  saveLocalProgress?(ownerId: string, progress: JsonText): boolean
  repairLocalProgress?(ownerId: string, contentType: string, contentId: string, progress: JsonText, state: JsonText): boolean
  /** By study day. */
  loadLocalDailyActivity?(ownerId: string): JsonText
  saveLocalDailyActivity?(ownerId: string, days: JsonText): boolean
  /** Answers that the backend doesn't have, the oldest first. */
  loadPendingLearningOutbox?(ownerId: string, most: number): JsonText
  loadPendingPhraseLearningOutbox?(ownerId: string, most: number): JsonText
  loadPendingUnmatchedLearningOutbox?(ownerId: string, most: number): JsonText
  markLearningOutboxSynced?(eventIds: JsonText): void
  markPhraseLearningOutboxSynced?(eventIds: JsonText): void
  markUnmatchedLearningOutboxSynced?(ownerId: string, eventIds: JsonText): void
  noteLearningOutboxFailure?(eventIds: JsonText): void
  notePhraseLearningOutboxFailure?(eventIds: JsonText): void
  noteUnmatchedLearningOutboxFailure?(ownerId: string, eventIds: JsonText): void
  /** Answered by `quillora:learning-commit` with `id` and `ok`. */
  commitStudyAnswerAsync?(contentType: string, answer: JsonText, id: string): void
  commitLearningAnswer?(answer: JsonText): boolean
  commitPhraseLearningAnswer?(answer: JsonText): boolean
  commitUnmatchedLearningAnswer?(answer: JsonText): boolean
  clearLearningHistoryCache?(ownerId: string): boolean

  // Data files that come with the application
  loadMaterialMatchIndex?(): JsonText
  loadDictionarySearchAliasIndex?(): JsonText
  loadWordRelations?(): JsonText
  loadGrammarContent?(): JsonText
  loadGrammarCatalog?(): JsonText
  loadGrammarQuestions?(): JsonText
  loadKnowledgeClass?(): JsonText
  loadCommonAppendices?(): JsonText
  loadTianjinGaokaoMaterials?(): JsonText
  loadPostgradRareExamples?(): JsonText
  loadEasyConfusionQuestions?(): JsonText
  loadReaderBookAsset?(name: string): string

  // The offline dictionary. Answers are JSON, failures `{ error }`.
  installSearchPack?(manifestUrl: string): JsonText
  searchPackStatus?(): JsonText
  searchLocalPack?(query: string, most: number): JsonText
  /** Answered by `quillora:search-result` with `id` and `results` or `error`. */
  searchLocalPackAsync?(query: string, most: number, id: string): void

  // Choosing files. Answered by `quillora:material-import-result`.
  chooseMaterialFile?(requestId: string): void
  chooseArticleFile?(requestId: string, limits: JsonText): void
  chooseAssistantAttachment?(requestId: string, source: 'file' | 'album' | 'camera'): void
  cancelAssistantAttachment?(requestId: string): void

  // Writing and printing files
  saveText?(name: string, type: string, text: string): boolean
  exportLearningRecords?(ownerId: string, name: string, profile: JsonText): boolean
  saveDailyReportPdf?(name: string, report: JsonText): boolean
  saveWeeklyReportPdf?(name: string, report: JsonText): boolean
  saveDictationPdf?(name: string, paper: JsonText): boolean
  saveVocabularyPdf?(name: string, bookTitle: string, range: string, items: JsonText, theme: string): boolean
  printCoachingHtml?(title: string, page: string): boolean

  // Speech and listening
  speak?(text: string, lang: string, rate: number): void
  /** Answered by `quillora:speech-state`. */
  speakTraining?(text: string, lang: string, rate: number, id: string): void
  stopTrainingSpeech?(id: string): void
  /** Answered by `quillora:listening-timer` with the id. */
  scheduleListeningTimer?(id: number, delayMs: number): void
  cancelListeningTimer?(id: number): void
  setListeningBackground?(playing: boolean): void

  // The assistant
  /** Answered by `quillora:ai-native-response`. */
  requestAiProvider?(request: JsonText, callbackId: string): void
  setAssistantBackground?(running: boolean): void

  // The classroom
  isClassroomSpeakerActive?(): boolean
  beginClassroomRecording?(name: string, bytes: number): string
  appendClassroomRecording?(id: string, offset: number, base64: string): boolean
  finishClassroomRecording?(id: string): boolean
  abortClassroomRecording?(id: string): void

  // Installing and updates. Downloads tell their progress to `QuilloraOnDownloadProgress`.
  currentVersionCode?(): number
  currentVersionName?(): string
  isDebugBuild?(): boolean
  downloadInstallArtifact?(url: string, version: string, platform: string): void
  restoreUpdateDownload?(url: string, version: string): void
  downloadUpdateRelease?(release: JsonText, installNow: boolean): void
  retryUpdateRelease?(release: JsonText, installNow: boolean): void
  downloadUpdateApk?(url: string, version: string, installNow: boolean): void
  retryUpdateApk?(url: string, version: string, installNow: boolean): void
  downloadAndInstallApk?(url: string, version: string): void

  // The reminder, and what can keep it from appearing
  dailyReminderSettings?(): JsonText
  setDailyReminder?(enabled: boolean, hour: number, minute: number): boolean
  requestNotificationPermission?(): void
  notificationDiagnostics?(): JsonText
  speechDiagnostics?(): JsonText
  openNotificationChannel?(): void
  openAppDetails?(): void
  requestBatteryUnrestricted?(): void
  sendTestNotification?(): void
  scheduleBackgroundReminderTest?(): void
  openSpeechSettings?(): void
  testSpeech?(): void

  // Widget and tile
  learningSurfaceSettings?(): JsonText
  saveLearningSurfaceSnapshot?(ownerId: string, snapshot: JsonText): boolean
  /** The queue's generation; 0: refused. */
  beginLearningSurfaceQueue?(ownerId: string, queue: string, snapshotId: string, bookKey: string): number
  appendLearningSurfaceQueueChunk?(
    ownerId: string,
    queue: string,
    snapshotId: string,
    generation: number,
    start: number,
    rows: JsonText,
  ): boolean
  commitLearningSurfaceSnapshot?(
    ownerId: string,
    queue: string,
    snapshotId: string,
    generation: number,
    bookKey: string,
    count: number,
    snapshot: JsonText,
  ): boolean
  abortLearningSurfaceQueue?(ownerId: string, queue: string, snapshotId: string, generation: number): void
  clearLearningSurfaceUser?(): void
  refreshLearningSurfaces?(): void
  setLearningWidgetSettings?(enabled: boolean, source: string): boolean
  requestPinLearningWidget?(): boolean
  requestAddLookupTile?(): boolean
}

/** An update that the desktop host has found. */
export interface DesktopUpdate {
  version: string
  currentVersion: string
  body?: string
  date?: string
  /** The release as it was published. */
  rawJson?: Record<string, unknown>
  /** Restarts the application when it has ended. */
  downloadAndInstall?(onEvent: (event: DesktopDownloadEvent) => void): Promise<void>
  close?(): Promise<void>
}
export type DesktopDownloadEvent =
  { event: 'Started'; data: { contentLength?: number } } | { event: 'Progress'; data: { chunkLength: number } } | { event: 'Finished' }

/**
 * The host's commands for programs on the same computer that want to work on the learner's articles. It starts them, passes their requests
 * on, and refuses what a connection wasn't allowed.
 */
export interface LocalToolCommands {
  /** Whose articles it is about; null when nobody is signed in. A change ends every connection. */
  automation_set_account(account: { ownerId: string | null; sessionKey: string | null }): unknown
  automation_connections(): { connections?: LocalToolConnection[] } | null
  /** Fails when the request is no longer open. */
  automation_respond(answer: { requestId: string; response: LocalToolAnswer }): unknown
  automation_revoke(connection: { connectionId: string }): unknown
  /** How an AI client starts the connector. */
  automation_client_config(): { command: string; cliPath: string; args: string[] }
}
export interface LocalToolConnection {
  id: string
  name: string
  /** None: everything. */
  scopes?: string[]
}
export type LocalToolAnswer = { ok: true; result: unknown } | { ok: false; error: { code: string; message: string } }
/** What the event `quillora:automation-request` tells. */
export interface LocalToolRequest {
  requestId?: string
  /** The one that the host was told last. */
  sessionKey?: string
  method?: string
  params?: Record<string, unknown>
  /** None while a program is still asking to connect. */
  connectionId?: string
}

export interface DesktopHost {
  /** Runs a command of the host. */
  invoke?<T = unknown>(command: string, parameters?: object): Promise<T>
  /** Hears an event of the host; the result ends that. */
  listen?<T = unknown>(event: string, heard: (event: { payload: T }) => void): Promise<() => void>
  version?(): Promise<string>
  updater?: { check?(): Promise<DesktopUpdate | null> }
  notifications?: {
    isPermissionGranted?(): Promise<boolean>
    requestPermission?(): Promise<string>
    send?(notification: { title: string; body: string }): Promise<void>
  }
  window?: {
    minimize?(): Promise<void>
    toggleMaximize?(): Promise<void>
    close?(): Promise<void>
    setFullscreen?(full: boolean): Promise<void>
  }
}

const hosts = globalThis as { QuilloraAndroid?: AndroidHost; QuilloraDesktop?: DesktopHost }

export const android = () => hosts.QuilloraAndroid
export const desktop = () => hosts.QuilloraDesktop

// Where the page runs

const answer = <T>(ask: () => T, otherwise: T): T => {
  try {
    return ask() ?? otherwise
  } catch {
    return otherwise
  }
}

/** An iPhone or iPad, in any of its browsers. */
export const isAppleDevice = () => 'standalone' in navigator
export const isAndroidClient = () => answer(() => android()?.platform?.() === 'android', false)
export const isDesktopClient = () => Boolean(desktop())
export const hasDesktopUpdater = () => Boolean(desktop()?.updater?.check)
/** Browsers get a new version with the page. */
export const canCheckAppUpdates = () => !isDebugBuild() && (isAndroidClient() || hasDesktopUpdater())

// The installed version

let desktopVersion = ''

/** Asks the desktop host, which answers later. True when the version is known now. */
export async function readDesktopVersion(): Promise<boolean> {
  noteDesktopVersion(
    await desktop()
      ?.version?.()
      .catch(() => ''),
  )
  return Boolean(desktopVersion)
}
export function noteDesktopVersion(name: string | undefined) {
  desktopVersion = name?.trim() || desktopVersion
}

/** As people read it. */
export const currentVersionName = () => desktopVersion || answer(() => android()?.currentVersionName?.(), '') || version

/** A version as a number that rises: 17.4.0 is 17,004,000. */
export const versionCodeOf = (name: string) => {
  const [a = 0, b = 0, c = 0] = (name.match(/\d+/g) ?? []).map(Number)
  return a * 1_000_000 + b * 1000 + c
}
export const currentVersionCode = () =>
  (!desktopVersion && answer(() => android()?.currentVersionCode?.(), 0)) || versionCodeOf(currentVersionName())

export const isDebugBuild = () => answer(() => android()?.isDebugBuild?.() === true, false)

// Answers

/** Whether the host has taken what `give` hands over. What it refuses is told to nobody else. */
export function hostTakes(what: string, give: () => unknown): boolean {
  try {
    if (give() !== false) return true
    console.warn(`${what} native write rejected`)
  } catch (error) {
    console.warn(`${what} native write failed`, error)
  }
  return false
}

type Diagnostics = 'notificationDiagnostics' | 'speechDiagnostics'

/** What the Android host tells about itself; `error` when it can't. */
export function nativeDiagnostics(member: Diagnostics): Record<string, unknown> {
  try {
    return JSON.parse(android()?.[member]?.() || '{}')
  } catch (error) {
    return { error: (error as Error)?.message || '无法读取原生诊断信息' }
  }
}
