import type { LanguageServerEvent } from '../records/projects/languageServerEvent.ts'
import type {
  UsageApiKeyRequest,
  UsageLoginConfirmation,
  UsageProviderRequest,
} from '../records/usage/usageSnapshot.ts'
import type { PageAnswer, PageInput, PageViewNews, PageViewSize } from './pageView.ts'
import type {
  SideChatBinding,
  SideChatDraft,
  SideChatEntry,
  SideChatRequest,
  WindowPanelStateMessage,
} from './sideChat.ts'
import type { QuickComposerLaunch, ThreadOpenRequest, ThreadWindowInfo, WindowKind } from './windows.ts'

/**
 * The shell's connection to a host, for use by a window. The window opens a web socket to `address`, with
 * `secret` as the subprotocol.
 */
export interface HostSocketRelay {
  address: string
  secret: string
}

export type Subscription<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void
/**
 * An event of the window's own host, and its number. The desktop shell (`ipc`) and the back end's own socket
 * (`loopback`) number their events separately, so only compare numbers with the same `space`.
 */
type SupervisorEventArgs = [event: unknown, sequence?: number, space?: 'ipc' | 'loopback']

/**
 * What a window gets from its host in addition to the procedures that it can call. Each kind of window only
 * has a part of this, so every member may be missing. The client in a browser implements some of them with
 * values that suit a browser.
 */
export interface NativeHost {
  platform: 'win32' | 'darwin' | 'linux'
  arch: string
  appVersion: string
  /** Absent without a desktop shell. */
  shellVersion?: string
  /** The release channel of the build. */
  channel: string
  windowKind: WindowKind
  isDev: boolean
  homeDir: string
  sentryEnabled: boolean
  /** The server that receives crash reports, as `https://KEY@HOST/PROJECT`. */
  crashReportsUrl?: string
  posthogEnabled: boolean
  posthogEnableDev: boolean
  posthogHost: string
  posthogKey: string
  telemetryHardDisabled: boolean

  /** Opens a socket to a host with a self-signed certificate, which a page can't do by itself. */
  relayHostSocket: (request: { url: string; certFingerprint: string }) => Promise<HostSocketRelay>
  /** Returns an address at which this window and the user's browser can load a file of such a host. */
  relayHostFile: (request: { url: string; certFingerprint: string }) => Promise<string>

  onSupervisorEvent: Subscription<SupervisorEventArgs>
  onBackendSupervisorReset: Subscription<[]>
  onGitStateChanged: Subscription<[state: unknown]>
  onPrWatchStatus: Subscription<[report: unknown]>
  onPrWatchMerged: Subscription<[report: unknown]>
  onSharedSettingsChanged: Subscription<[settings: unknown]>
  onBrowserEvent: Subscription<[event: unknown]>
  onUserNotification: Subscription<[notification: unknown]>
  onLanguageServerEvent: Subscription<[event: LanguageServerEvent]>
  onRemoteThreadCommand: Subscription<[command: unknown]>
  onRemoteAccessPairingChanged: Subscription<[pairing: unknown]>

  reloadRenderer: () => Promise<void>
  /** Missing if the shell has no updater: check `nativeAppUpdates` first. */
  checkForUpdate: () => Promise<void>
  installUpdate: () => Promise<void>
  onUpdateStatus: Subscription<[status: unknown]>

  /** If the thread already has a window, brings it to the front. */
  openThreadWindow: (thread: ThreadWindowInfo) => Promise<void>
  /** Brings the thread's window to the front. Returns false if it has none. */
  focusThreadWindow: (threadId: string) => Promise<boolean>
  closeThreadWindow: (threadId: string) => Promise<void>
  /** Closes the thread's window and shows the thread in the main window. */
  returnThreadWindow: (threadId: string) => Promise<void>
  showInMainWindow: (request: ThreadOpenRequest) => Promise<void>
  getThreadWindowInfo: () => Promise<ThreadWindowInfo | null>
  getThreadWindowIds: () => Promise<string[] | null>
  onThreadWindowsChanged: Subscription<[change: { threadIds: string[] }]>
  onThreadOpenRequested: Subscription<[request: ThreadOpenRequest]>

  openSideChatPanel: (sideChat: SideChatRequest) => Promise<unknown>
  openSideChatWindow: (sideChat: SideChatRequest) => Promise<unknown>
  attachSideChatWindow: (draft: SideChatDraft) => Promise<unknown>
  closeSideChatPanel: (sourceThreadId?: string) => Promise<unknown>
  bindSideChatThread: (binding: SideChatBinding) => Promise<unknown>
  getSideChatThreadIds: () => Promise<string[]>
  getSideChatWindowInfo: () => Promise<SideChatEntry | null>
  /** A new listener immediately gets the current state. */
  onWindowPanelState: Subscription<[message: WindowPanelStateMessage]>

  notifyQuickComposerMainReady: () => Promise<void>
  submitQuickComposer: (launch: QuickComposerLaunch) => Promise<void>
  dismissQuickComposer: () => Promise<void>
  pickQuickComposerFiles: () => Promise<string[] | null>
  onQuickComposerShown: Subscription<[]>
  onQuickComposerSubmit: Subscription<[launch: QuickComposerLaunch]>
  onQuickComposerDismissRequested: Subscription<[]>

  /** Shows or resizes the view of a web page. `browserAttachWebContents` assigns a tab to the view. */
  showPage: (size: PageViewSize) => Promise<void>
  hidePage: (viewId: number) => Promise<void>
  sendPageInput: (request: { viewId: number; input: PageInput }) => Promise<void>
  answerPage: (answer: PageAnswer) => Promise<void>
  readPageSelection: (viewId: number) => Promise<string>
  onPageView: Subscription<[news: PageViewNews]>

  getDroppedFilePaths: (files: readonly File[]) => string[]
  /** Returns for which usage providers the host has stored a sign-in. */
  getUsageLoginState: () => Promise<{ stored: Record<string, boolean> }>
  /** Resolves when the sign-in has finished. */
  startUsageLogin: (request: UsageProviderRequest) => Promise<{ ok: boolean }>
  submitUsageApiKey: (request: UsageApiKeyRequest) => Promise<{ ok: boolean }>
  cancelUsageLogin: (request: UsageProviderRequest) => Promise<void>
  clearUsageLogin: (request: UsageProviderRequest) => Promise<void>
  resolveUsageLoginConfirmation: (answer: UsageLoginConfirmation) => Promise<void>
}
