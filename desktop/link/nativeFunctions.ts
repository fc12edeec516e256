import { WINDOW_NOTICES } from '../../host/hostSignals.ts'
import type { ProcedureInvocation } from '../../renderer/contracts/procedures/catalogue.ts'
import type { ShellHost } from '../../renderer/contracts/shell/shellHost.ts'
import {
  QuickComposerLaunchSchema,
  type ThreadOpenRequest,
  ThreadWindowInfoSchema,
} from '../../renderer/contracts/shell/windows.ts'
import type { HttpBridgeOpenRequest } from '../../renderer/contracts/wire/httpBridge.ts'
import { FileRequestSchema, relayFile } from '../httpBridge/relayFile.ts'
import { RelayRequestSchema, relaySocket } from '../httpBridge/relaySocket.ts'
import type { WindowMembers } from '../preload/createHostObject.ts'
import type { HostValues } from '../preload/preloadValues.ts'
import type { Shell } from '../shell.ts'
import type { Caller } from '../windows/openWindows.ts'
import type { Area } from '../windows/boundsWithinReach.ts'
import { invokeProcedure } from './invokeProcedure.ts'
import { pageFunctions } from './pageFunctions.ts'

type Call = Caller & { shell: Shell }
/**
 * Functions that the desktop shell lacks, because it has no updater: users update Quorvane's folder
 * themselves.
 */
type UpdaterMembers = 'checkForUpdate' | 'installUpdate'
type Members = Omit<ShellHost, keyof HostValues | keyof WindowMembers | UpdaterMembers>
type EventName = Extract<keyof Members, `on${string}`>
type Rows = {
  [Name in keyof Members as Exclude<Name, EventName>]: NonNullable<Members[Name]> extends (
    ...args: infer Args
  ) => Promise<infer Result>
    ? (argument: Args[0], call: Call) => Result | Promise<Result>
    : never
}

/**
 * The functions of the desktop shell that a page can call. Each becomes a method of `window.quorvaneHost`.
 */
export const nativeFunctions: Rows = {
  getStandaloneAttachInfo: (_, { shell }) => shell.attachInfo?.() ?? null,
  openExternalNative: (address, { shell }) => shell.system.openExternal(address),
  reloadRenderer: (_, { window }) => window.reload(),
  relayHostSocket: (request, { shell }) => relaySocket(shell.links, RelayRequestSchema.parse(request)),
  relayHostFile: (request) => relayFile(FileRequestSchema.parse(request)),

  openThreadWindow: (info, { shell }) => shell.threadWindows.open(ThreadWindowInfoSchema.parse(info)),
  focusThreadWindow: (threadId, { shell }) => shell.threadWindows.focus(threadId),
  closeThreadWindow: (threadId, { shell }) => shell.threadWindows.close(threadId),
  async returnThreadWindow(threadId, { shell }) {
    await shell.threadWindows.close(threadId)
    await showInMainWindow({ threadId }, shell)
  },
  showInMainWindow: (request, { shell }) => showInMainWindow(request, shell),
  getThreadWindowInfo: (_, { shell, window }) => shell.threadWindows.infoOf(window),
  getThreadWindowIds: (_, { shell }) => shell.threadWindows.ids(),

  openSideChatPanel: (request, { shell }) => shell.sideChats.open(request, 'panel'),
  openSideChatWindow: (request, { shell }) => shell.sideChats.open(request, 'window'),
  async attachSideChatWindow(draft, { shell, window }) {
    const source = shell.sideChats.entryOf(window)?.source
    // Show the thread from which the side chat was opened, because the panel shows a side chat
    // only next to that thread.
    if (source) shell.windows().main.deliver('onThreadOpenRequested', { threadId: source.id })
    await shell.sideChats.attach(window, draft)
  },
  closeSideChatPanel: (sourceThreadId, { shell }) => shell.sideChats.close(sourceThreadId),
  bindSideChatThread: (binding, { shell, window }) => shell.sideChats.bind(window, binding),
  getSideChatThreadIds: (_, { shell }) => shell.sideChats.state().threadIds,
  getSideChatWindowInfo: (_, { shell, window }) => shell.sideChats.entryOf(window) ?? null,

  notifyQuickComposerMainReady(_, { shell, window }) {
    if (window.kind === 'main') shell.quickComposer.setMainReady(true)
  },
  submitQuickComposer: (launch, { shell }) =>
    shell.quickComposer.submit(QuickComposerLaunchSchema.parse(launch)),
  dismissQuickComposer: (_, { shell }) => shell.quickComposer.hide(),

  ...pageFunctions,
}

async function showInMainWindow(request: ThreadOpenRequest, shell: Shell): Promise<void> {
  const { main } = shell.windows()
  main.deliver('onThreadOpenRequested', request)
  await main.focus()
}

/** The events of the desktop shell for which a page can listen. */
export const NATIVE_EVENTS = [
  ...WINDOW_NOTICES,
  'onUpdateStatus',
  'onThreadWindowsChanged',
  'onThreadOpenRequested',
  'onWindowPanelState',
  'onQuickComposerShown',
  'onQuickComposerSubmit',
  'onQuickComposerDismissRequested',
  'onPageView',
  // The desktop shell never sends these two: pages get the host's events from the host itself, and the host
  // never restarts without the desktop shell.
  'onSupervisorEvent',
  'onBackendSupervisorReset',
] as const satisfies readonly EventName[]

/** Functions that only the preload script calls. */
const preloadFunctions = {
  capturePage: (tabId: string, { shell }: Call) => shell.host.context.browser.capture(tabId),
  invokeProcedure: (invocation: ProcedureInvocation, call: Call) => invokeProcedure(invocation, call),
  openRemoteHttpBridge: (request: HttpBridgeOpenRequest, { link }: Call) => link.bridge.open(request),
  grantGesture: (_: unknown, { window }: Call) => window.runWithUserActivation('0'),
  closeWindow: (_: unknown, { window }: Call) => window.askToClose(),
  pathOfHeldFile: (number: number, { window }: Call) => window.pathOfHeldFile(number),
  captureArea: (area: Area, { window }: Call) => window.capture(area),
  saveBounds: async (_: unknown, { shell, window }: Call) =>
    shell.bounds.save(window.kind, await window.boundsToKeep()),
  toggleQuickComposer: (_: unknown, { shell, window }: Call) => shell.quickComposer.toggle(window),
  async openNotification(threadId: string | undefined, { shell }: Call) {
    if (threadId && (await shell.threadWindows.focus(threadId))) return
    const { main } = shell.windows()
    if (threadId) main.deliver('onThreadOpenRequested', { threadId })
    await main.focus()
  },
}

const rows = new Map<string, unknown>(Object.entries({ ...nativeFunctions, ...preloadFunctions }))

export function callNativeFunction(name: string, argument: unknown, call: Call): unknown {
  const row = rows.get(name) as ((argument: unknown, call: Call) => unknown) | undefined
  if (!row) throw new Error(`The shell has no function "${name}".`)
  return row(argument, call)
}
