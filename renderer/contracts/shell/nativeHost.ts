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

/** One socket to a host, which the shell has opened: to be taken up at the address, with the secret as subprotocol. */
export interface HostSocketRelay {
  address: string
  secret: string
}

export type Subscription<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void
/** Any host's events; `space` says which numbers `sequence` may be compared with. */
type SupervisorEventArgs = [event: unknown, sequence?: number, space?: 'ipc' | 'loopback']

/**
 * What a host offers beside the catalogue's procedures. Each kind of window has its own part of it, so every
 * member may be missing; the browser-served client answers some with values that fit a browser.
 */
export interface NativeHost {
  platform: 'win32' | 'darwin' | 'linux'
  arch: string
  appVersion: string
  /** None without a desktop shell. */
  shellVersion?: string
  /** The release channel of the build. */
  channel: string
  windowKind: WindowKind
  isDev: boolean
  homeDir: string
  sentryEnabled: boolean
  /** Who takes reports, as `https://KEY@HOST/PROJECT`. */
  crashReportsUrl?: string
  posthogEnabled: boolean
  posthogEnableDev: boolean
  posthogHost: string
  posthogKey: string
  telemetryHardDisabled: boolean

  /** For hosts that sign their own certificate: pages can't open sockets to them. */
  relayHostSocket: (request: { url: string; certFingerprint: string }) => Promise<HostSocketRelay>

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
  /** A shell without an updater lacks them: ask for `nativeAppUpdates`. */
  checkForUpdate: () => Promise<void>
  installUpdate: () => Promise<void>
  onUpdateStatus: Subscription<[status: unknown]>

  /** Brings the thread's window to the front where it has one already. */
  openThreadWindow: (thread: ThreadWindowInfo) => Promise<void>
  /** Whether the thread has a window. */
  focusThreadWindow: (threadId: string) => Promise<boolean>
  closeThreadWindow: (threadId: string) => Promise<void>
  /** Closes the thread's window, and has the main window show the thread. */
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
  /** A new listener is told the present state. */
  onWindowPanelState: Subscription<[message: WindowPanelStateMessage]>

  notifyQuickComposerMainReady: () => Promise<void>
  submitQuickComposer: (launch: QuickComposerLaunch) => Promise<void>
  dismissQuickComposer: () => Promise<void>
  pickQuickComposerFiles: () => Promise<string[] | null>
  onQuickComposerShown: Subscription<[]>
  onQuickComposerSubmit: Subscription<[launch: QuickComposerLaunch]>
  onQuickComposerDismissRequested: Subscription<[]>

  /** Shows or resizes a view of a web page. `browserAttachWebContents` gives it its tab. */
  showPage: (size: PageViewSize) => Promise<void>
  hidePage: (viewId: number) => Promise<void>
  sendPageInput: (request: { viewId: number; input: PageInput }) => Promise<void>
  answerPage: (answer: PageAnswer) => Promise<void>
  readPageSelection: (viewId: number) => Promise<string>
  onPageView: Subscription<[news: PageViewNews]>

  getDroppedFilePaths: (files: readonly File[]) => string[]
  /** For which providers of usage figures the host keeps a sign-in. */
  getUsageLoginState: () => Promise<{ stored: Record<string, boolean> }>
  /** Resolves when the sign-in has ended. */
  startUsageLogin: (request: UsageProviderRequest) => Promise<{ ok: boolean }>
  submitUsageApiKey: (request: UsageApiKeyRequest) => Promise<{ ok: boolean }>
  cancelUsageLogin: (request: UsageProviderRequest) => Promise<void>
  clearUsageLogin: (request: UsageProviderRequest) => Promise<void>
  resolveUsageLoginConfirmation: (answer: UsageLoginConfirmation) => Promise<void>
}
