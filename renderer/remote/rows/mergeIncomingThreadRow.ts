import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isActiveThreadStatus } from '../../contracts/records/threads/threadStatus.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isSnapshotBeforeProviderSwitch, mergeThreadRecord } from '../../state/threads/mergeThreadRecord.ts'
import { applyPendingThreadConfig, type PendingThreadConfig } from '../../state/threads/pendingConfig.ts'
import { reconcileSnapshotThread } from '../../state/threads/reconcileSnapshotThread.ts'
import { preserveSessionConfigOptions } from '../../state/threads/sessionConfigOptions.ts'

/**
 * The thread to show when its host sends its row: rows are often a little older than what this window saw or what the
 * user just did. The local object itself when nothing changes.
 */
export function mergeIncomingThreadRow(
  local: Thread | undefined,
  incoming: Thread,
  pendingConfig: PendingThreadConfig | undefined,
): Thread {
  if (!local) return incoming
  const isGui = local.presentationMode === 'gui'
  const providerSwitch = useAppStore.getState().pendingLaunchProviderSwitches[local.id]
  if (isGui && isSnapshotBeforeProviderSwitch(local, incoming, providerSwitch?.fromAgentKind)) return local
  const reconciled = isGui ? reconcileSnapshotThread(local, incoming) : mergeThreadRecord(local, incoming)
  const merged = applyPendingThreadConfig(
    preserveSessionConfigOptions(local, preserveActiveTurnStart(local, reconciled)),
    pendingConfig,
  )
  return isSameData(local, merged) ? local : merged
}

/** The host notes the start of a turn later than this window saw it: the clock on screen must not jump back. */
export function preserveActiveTurnStart(local: Thread, incoming: Thread): Thread {
  const { activeTurnStartedAt } = local
  const isEarlier = Date.parse(activeTurnStartedAt ?? '') < Date.parse(incoming.activeTurnStartedAt ?? '')
  return activeTurnStartedAt && isEarlier && isSameLiveTurn(local, incoming)
    ? { ...incoming, activeTurnStartedAt }
    : incoming
}

function isSameLiveTurn(local: Thread, incoming: Thread): boolean {
  const session = local.sessionRef
  return (
    isActiveThreadStatus(local.status) &&
    isActiveThreadStatus(incoming.status) &&
    local.agentKind === incoming.agentKind &&
    local.presentationMode === incoming.presentationMode &&
    local.lastTurnStartedAt === incoming.lastTurnStartedAt &&
    local.lastTurnEndedAt === incoming.lastTurnEndedAt &&
    (!session ||
      (session.providerSessionId === incoming.sessionRef?.providerSessionId &&
        session.executionIdentity === incoming.sessionRef.executionIdentity))
  )
}
