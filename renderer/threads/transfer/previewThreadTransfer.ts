/*
 * Finds out what a move would involve by questioning the host that has the thread and the host
 * that would receive it. Both must be available and must be different machines. The source
 * describes the thread first, and its repository identities then go into the plan request to the
 * destination. Failing to learn the agents doesn't fail the preview, while an error in another
 * step reaches the caller.
 */
import { supportsPresentationMode } from '../../agents/choosePresentationMode.ts'
import { resolveModelId } from '../../agents/modelOptions.ts'
import { resolveAgentStatusForPresentation } from '../../agents/presentationStatus.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import { hostAdapterFor, hostAdapterForConnection } from '../../remote/adapters/hostAdapterFor.ts'
import type { HostAdapter } from '../../remote/adapters/types.ts'
import { callTransferHost, connectionReplaced, requireTransferHost } from './transferHosts.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import type { TransferTarget } from './transferTargets.ts'

export type TransferPreview = Awaited<ReturnType<typeof previewThreadTransfer>>

/** Asks both hosts what would be moved and which agents could continue, without changing anything. */
export async function previewThreadTransfer(thread: Thread, target: TransferTarget, hostProjectId: string) {
  const { source, destination } = transferAdapters(thread, target)
  const [from, to] = await Promise.all([requireTransferHost(source), requireTransferHost(destination)])
  // Compares the ids that the hosts report themselves, because two different connections can lead
  // to the same desktop.
  if (from.desktopId === to.desktopId) {
    const { label } = target
    throw new Error(t('This thread is already on {label}. Choose another machine.', { label }))
  }
  const { source: described } = await callTransferHost(source, [source], (client) =>
    client.threadTransfer({ kind: 'describe', threadId: source.hostId }),
  )
  const repoIdentities = described.git?.repoIdentities ?? []
  // Both questions go to the destination and don't depend on each other, so they run together. The
  // plan had to wait for the description, which supplies `repoIdentities`.
  const [{ projects }, agents] = await Promise.all([
    callTransferHost(destination, [destination], (client) =>
      client.threadTransfer({ kind: 'plan', projectId: hostProjectId, repoIdentities }),
    ),
    readChatAgents(destination, thread),
  ])
  // `project` is undefined if the plan doesn't list the requested project. `agents` is empty both
  // for a host without usable agents and for one that reports nothing, and `sourceAgentReady`
  // tells them apart: false for the first, true for the second.
  return {
    source: described,
    project: projects.find(({ projectId }) => projectId === hostProjectId),
    agents: agents ?? [],
    // A host that doesn't report its agents may still have the thread's agent.
    sourceAgentReady: !agents || agents.some(({ kind }) => kind === thread.agentKind),
  }
}

export function transferAdapters(
  thread: Thread,
  target: TransferTarget,
): { source: HostAdapter; destination: HostAdapter } {
  const source = hostAdapterFor(thread)
  const destination = hostAdapterForConnection(target.key)
  if (!source || !destination) throw connectionReplaced()
  return { source, destination }
}

/**
 * Returns the agents on this host that could continue the thread right away. The thread's current agent comes
 * first. Undefined if the host doesn't report its agents.
 */
async function readChatAgents(host: HostAdapter, thread: Thread): Promise<AgentStatus[] | undefined> {
  // Turns a failed question into undefined. Without settings, no agent counts as disabled; without
  // a report, the whole result is undefined.
  const ask = <Answer>(question: (client: RemoteHostClient) => Promise<Answer>) =>
    callTransferHost(host, [host], question).catch(() => undefined)
  const [report, settings] = await Promise.all([
    ask((client) => client.agentStatuses({ omitSlashCommands: true })),
    ask((client) => client.settings()),
  ])
  const usable = report?.windows.filter((agent) => {
    const { installed, authState, capabilities } = resolveAgentStatusForPresentation(agent, 'gui')
    // Only the thread's own agent is checked with the thread's model, so it can drop out here
    // because of that model. Other agents are checked without a wished model.
    const model = agent.kind === thread.agentKind ? thread.config.model : undefined
    return (
      installed &&
      !settings?.disabledAgents?.includes(agent.kind) &&
      supportsPresentationMode(agent, 'gui') &&
      authState !== 'missing' &&
      resolveModelId(capabilities, model) !== ''
    )
  })
  const isOwn = ({ kind }: AgentStatus) => (kind === thread.agentKind ? 0 : 1)
  // The ranks are 0 for the thread's own agent and 1 for the rest, and sorting is stable. With own
  // kind b, the order a, b, c becomes b, a, c. Sorting in place is fine, because filter() has made
  // a new array.
  return usable?.sort((one, other) => isOwn(one) - isOwn(other))
}
