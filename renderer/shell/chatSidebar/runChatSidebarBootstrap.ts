import { ManagedLoopbackBootstrapSchema } from '../../contracts/records/hosts/attach.ts'
import { selectBrowserBridgeServer } from '../../remote/browserClient/selectBoundServer.ts'
import { type ChatSidebarIssue, ChatSidebarIssueSchema } from '../../remote/chatSidebar/chatSidebarIssue.ts'
import { chatSidebarTransportPolicy as policy } from '../../remote/chatSidebar/chatSidebarTransportPolicy.ts'
import { sendExtensionCommand } from '../../remote/chatSidebar/sendExtensionCommand.ts'
import { watchPageResume } from '../../remote/connect/watchPageResume.ts'
import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import { pairServer } from '../../remote/pairing/pairServer.ts'
import { remoteServers } from '../../remote/servers/state.ts'

const RETRY_MS = 4000

/**
 * Receives the result of an attempt to connect to the host: null after a success or if the browser extension
 * gave no usable answer, one of the known issues, or any other error.
 */
export type ReportBootstrap = (outcome: ChatSidebarIssue['issue'] | Error | null) => void

const takeOverTriggers = new Set<() => void>()

/** Moves the chat to this window's side panel if it is open in another window. */
export function requestChatSidebarTakeOver(): void {
  for (const trigger of takeOverTriggers) trigger()
}

/**
 * Keeps the page paired with the host to which the browser extension is connected. Returns a function that
 * stops this.
 */
export function runChatSidebarBootstrap(report: ReportBootstrap): () => void {
  let isStopped = false
  let isBusy = false
  let takesOver = false

  async function attempt(): Promise<void> {
    if (isStopped || isBusy) return
    isBusy = true
    try {
      const outcome = await bootstrap()
      if (!isStopped) report(outcome)
    } catch (error) {
      policy.retire()
      if (!isStopped) report(error instanceof Error ? error : new Error(String(error)))
    } finally {
      isBusy = false
    }
  }

  async function bootstrap(): Promise<ChatSidebarIssue['issue'] | null> {
    if ((await policy.isCurrent()) && selectBrowserBridgeServer(remoteServers.getState())) return null
    policy.retire()
    const answer = await sendExtensionCommand('getChatBootstrap', takesOver ? { takeOver: true } : {})
    takesOver = false
    if (isStopped) return null
    const { data: issue } = ChatSidebarIssueSchema.safeParse(answer)
    if (issue) return issue.issue
    const { data: record } = ManagedLoopbackBootstrapSchema.safeParse(answer)
    if (!record) return null
    await policy.authorize(record)
    if (isStopped) policy.retire()
    else await pairServer({ endpoint: record.endpoint, token: record.pairingUrl })
    return null
  }

  const takeOver = () => {
    takesOver = true
    void attempt()
  }
  takeOverTriggers.add(takeOver)
  const stopListening = policy.onRetire(showHostsOffline)
  const stopResuming = watchPageResume(attempt, { window, document, now: Date.now })
  const timer = setInterval(() => void attempt(), RETRY_MS)
  void attempt()
  return () => {
    isStopped = true
    takeOverTriggers.delete(takeOver)
    clearInterval(timer)
    stopResuming()
    policy.retire()
    stopListening()
  }
}

function showHostsOffline(): void {
  const { runtime } = remoteServers.getState()
  for (const key of Object.keys(runtime)) disposeConnectedHost(key)
  remoteServers.setState({
    runtime: Object.fromEntries(
      Object.entries(runtime).map(([key, host]) => [key, { ...host, status: 'offline' as const }]),
    ),
  })
}
