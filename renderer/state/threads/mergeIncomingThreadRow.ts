import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { isTurnActiveStatus, type Thread } from '../../contracts/records/threads/thread.ts'
import { overlayOptimisticPatch } from '../app/pendingEdits.ts'
import type { AppState } from '../app/types.ts'
import { applyPendingThreadConfig } from './pendingConfig.ts'
import { type PendingThreads, withPending } from './pendingThread.ts'
import { preserveSessionConfigOptions } from './sessionConfigOptions.ts'
import { type HistoryEvidence, reconcileSnapshotThread } from './threadStatus.ts'

/**
 * Merges a thread that a host has sent, in a list or with the thread's history, with the local one. Returns
 * the thread to show, and the user's changes that are still pending. The host's copy is often slightly older
 * than what the user just did. If nothing changes, the returned thread is the local object itself.
 */
export function mergeIncomingThreadRow(
  state: Pick<AppState, 'pendingByThreadId' | 'pendingLaunchProviderSwitches'>,
  local: Thread | undefined,
  incoming: Thread,
  evidence?: HistoryEvidence,
): { thread: Thread; pending: PendingThreads } {
  const { id } = incoming
  const { row, edits } = overlayOptimisticPatch(state.pendingByThreadId[id]?.edits, incoming)
  const edited = withPending(state.pendingByThreadId, id, { edits })
  if (!local) return { thread: row, pending: edited }
  if (isSnapshotBeforeProviderSwitch(state, local, row)) return { thread: local, pending: edited }
  const { thread: reconciled, pending } = reconcileSnapshotThread(local, row, edited, evidence)
  const merged = applyPendingThreadConfig(
    preserveSessionConfigOptions(local, preserveActiveTurnStart(local, reconciled)),
    pending[id]?.config,
  )
  return { thread: isSameData(local, merged) ? local : merged, pending }
}

/**
 * Whether a host's copy of the thread is from before the user switched it to another agent. Only checks this
 * while the switch is in progress.
 */
export function isSnapshotBeforeProviderSwitch(
  { pendingLaunchProviderSwitches: switches }: Pick<AppState, 'pendingLaunchProviderSwitches'>,
  held: Thread,
  incoming: Thread,
): boolean {
  const fromAgentKind = switches[held.id]?.fromAgentKind
  return (
    fromAgentKind !== undefined && held.agentKind !== fromAgentKind && incoming.agentKind === fromAgentKind
  )
}

/**
 * Keeps the earlier start time of a turn. The host records it later than this window, and not at all while a
 * new thread's agent is starting, so the clock on screen would jump back.
 */
function preserveActiveTurnStart(local: Thread, incoming: Thread): Thread {
  const { activeTurnStartedAt } = local
  const told = incoming.activeTurnStartedAt
  const isEarlier = !told || Date.parse(activeTurnStartedAt ?? '') < Date.parse(told)
  return activeTurnStartedAt && isEarlier && isSameLiveTurn(local, incoming)
    ? { ...incoming, activeTurnStartedAt }
    : incoming
}

function isSameLiveTurn(local: Thread, incoming: Thread): boolean {
  const session = local.sessionRef
  return (
    isTurnActiveStatus(local.status) &&
    isTurnActiveStatus(incoming.status) &&
    local.agentKind === incoming.agentKind &&
    local.presentationMode === incoming.presentationMode &&
    local.lastTurnStartedAt === incoming.lastTurnStartedAt &&
    local.lastTurnEndedAt === incoming.lastTurnEndedAt &&
    (!session ||
      (session.providerSessionId === incoming.sessionRef?.providerSessionId &&
        session.executionIdentity === incoming.sessionRef.executionIdentity))
  )
}
