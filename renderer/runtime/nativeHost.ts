import type { Thread } from '../contracts/records/threads/thread.ts'
import type {
  UsageApiKeyRequest,
  UsageLoginConfirmation,
  UsageProviderRequest,
} from '../contracts/records/usage/usageSnapshot.ts'

type Subscription<Args extends unknown[]> = (listener: (...args: Args) => void) => () => void
type SideChat = Record<string, unknown> & { source?: Thread; title?: string }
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
  /** The release channel of the build. */
  channel: string
  windowKind: 'main' | 'quickComposer' | 'sideChat' | 'thread'
  isDev: boolean
  homeDir: string
  sentryEnabled: boolean
  posthogEnabled: boolean
  posthogEnableDev: boolean
  posthogHost: string
  posthogKey: string
  telemetryHardDisabled: boolean

  onSupervisorEvent: Subscription<SupervisorEventArgs>
  onBackendSupervisorReset: Subscription<[]>
  onGitStateChanged: Subscription<[state: unknown]>
  onPrWatchStatus: Subscription<[report: unknown]>
  onPrWatchMerged: Subscription<[report: unknown]>
  onSharedSettingsChanged: Subscription<[settings: unknown]>
  onBrowserEvent: Subscription<[event: unknown]>
  onUserNotification: Subscription<[notification: unknown]>
  onRemoteThreadCommand: Subscription<[command: unknown]>
  onRemoteAccessPairingChanged: Subscription<[pairing: unknown]>

  reloadRenderer: () => Promise<void>
  checkForUpdate: () => Promise<void>
  installUpdate: () => Promise<void>
  onUpdateStatus: Subscription<[status: unknown]>

  getThreadWindowInfo: () => Promise<{ threadId: string; remoteServerId?: string; title: string } | null>
  getThreadWindowIds: () => Promise<string[] | null>
  onThreadWindowsChanged: Subscription<[change: { threadIds: string[] }]>
  onThreadOpenRequested: Subscription<[request: unknown]>

  openSideChatPanel: (sideChat: SideChat) => Promise<unknown>
  openSideChatWindow: (sideChat: SideChat) => Promise<unknown>
  attachSideChatWindow: (draft: Record<string, unknown>) => Promise<unknown>
  closeSideChatPanel: (sourceThreadId?: string) => Promise<unknown>
  bindSideChatThread: (start: Record<string, unknown>) => Promise<unknown>
  getSideChatThreadIds: () => Promise<string[]>
  getSideChatWindowInfo: () => Promise<SideChat | null>

  notifyQuickComposerMainReady: () => Promise<void>
  submitQuickComposer: (launch: { projectId: string; input: unknown }) => Promise<void>
  dismissQuickComposer: () => Promise<void>
  pickQuickComposerFiles: () => Promise<string[] | null>
  onQuickComposerShown: Subscription<[]>
  onQuickComposerSubmit: Subscription<[launch: { projectId: string; input: unknown }]>
  onQuickComposerDismissRequested: Subscription<[]>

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
