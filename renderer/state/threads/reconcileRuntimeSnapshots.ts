/*
 * Merges a host's list of running agents into the store and returns a patch with the new thread
 * rows and the records kept per thread. A thread with a usable snapshot gets its status settled
 * against what is pending, then a row built from the result. A thread without one either stays as
 * it is or is reconciled as having no session. The pending record, last configurations and
 * completed turns are carried through the loop, so changes for one row are still there when the
 * next is handled.
 */
import type { ThreadRuntimeUpdate } from '../../contracts/records/hosts/hostEvent.ts'
import { isTurnActiveStatus, type SessionRef, type Thread } from '../../contracts/records/threads/thread.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import { recordTurnFromThreadRow, turnTimesForStatus } from '../conversation/items/turns.ts'
import { setKey, withFields } from '../app/recordKeys.ts'
import type { AppState } from '../app/types.ts'
import { reportedOptions } from './applyRuntimeUpdate.ts'
import { type PendingThreadConfig, prunePendingThreadConfigs, withoutFinishedPlan } from './pendingConfig.ts'
import { configAfterReport } from './reportedConfig.ts'
import { type PendingThreads, withPending } from './pendingThread.ts'
import type { HostOwnedOptions } from './sessionEnds.ts'
import { reconcileSnapshotThread, statusAfterSnapshot, withoutSession } from './threadStatus.ts'

export type ThreadRuntimeSnapshot = ThreadRuntimeUpdate & { threadId: string }

/**
 * Updates the threads from a list of those that the host is running. `knownThreadIds` are the threads that
 * the list covers; if omitted, it covers all.
 */
export function reconcileRuntimeSnapshots(
  state: AppState,
  snapshots: readonly ThreadRuntimeSnapshot[],
  knownThreadIds: ReadonlySet<string> | undefined,
  options: HostOwnedOptions = {},
  now: string,
): Partial<AppState> {
  const rows = new Map(state.threads.map((thread) => [thread.id, thread]))
  // A snapshot without an agent kind, or for a thread without a row, counts as matching, because
  // the fallback compares the kind with itself.
  const isOfOtherAgent = ({ threadId, agentKind }: ThreadRuntimeSnapshot) =>
    agentKind !== undefined && agentKind !== (rows.get(threadId)?.agentKind ?? agentKind)
  // A report on a different agent says nothing about the present one. Without a matching snapshot
  // as well, these threads keep their rows instead of being treated as no longer running.
  const stale = new Set(snapshots.filter(isOfOtherAgent).map(({ threadId }) => threadId))
  // If a thread has several matching snapshots, the last one in the list wins.
  const fresh = new Map(
    snapshots.filter((each) => !isOfOtherAgent(each)).map((each) => [each.threadId, each]),
  )
  /**
   * Whether the host's report would include the thread if its agent were running. A report on a single thread
   * doesn't cover the others.
   */
  const isCovered = (id: string) => fresh.has(id) || (!stale.has(id) && (knownThreadIds?.has(id) ?? true))

  let { lastRuntimeConfigByThreadId: lastConfigs, runtimeCompletedTurnsByThread, pendingByThreadId } = state
  const threads = state.threads.map((thread) => {
    const snapshot = fresh.get(thread.id)
    if (!snapshot) {
      const isUntold = stale.has(thread.id) || keepsState(thread, knownThreadIds, options)
      if (isUntold) return thread
      const reconciled = rowWithoutSnapshot(thread, pendingByThreadId)
      pendingByThreadId = reconciled.pending
      return reconciled.thread
    }
    const { config } = snapshot
    const lastConfig = lastConfigs[thread.id]
    // Without an earlier report, the row's own configuration is the baseline, so a first report
    // that repeats it isn't new. The next check leaves out that fallback, so such a report can
    // still be recorded as the last one.
    const hasNewConfig = config !== undefined && !threadConfigsEqual(lastConfig ?? thread.config, config)
    if (config && !threadConfigsEqual(lastConfig, config)) {
      lastConfigs = setKey(lastConfigs, thread.id, config)
    }
    const { status, attention } = snapshot
    const { standing, pending } = statusAfterSnapshot(thread, { status, attention }, pendingByThreadId)
    // Reads the record returned by the status step, not the older one. `lastConfig` predates the
    // update above, but it is used only when the snapshot has no configuration, and then nothing
    // was updated.
    const pendingConfig = withoutFinishedPlan(
      pending[thread.id]?.config,
      standing.status,
      config ?? lastConfig,
    )
    // Builds on `pending` so that changes from the status step aren't lost. An undefined
    // configuration removes the field.
    pendingByThreadId = withPending(pending, thread.id, { config: pendingConfig })
    // `standing` is spread last so that the settled status and attention replace the raw ones from
    // the host.
    const next = rowFromSnapshot(thread, { ...snapshot, ...standing }, hasNewConfig, pendingConfig, now)
    if (next === thread) return thread
    // Includes the turns recorded for earlier rows; with plain `state`, a later row's result could
    // overwrite them.
    const turnsSoFar = { ...state, runtimeCompletedTurnsByThread }
    const recorded = recordTurnFromThreadRow(turnsSoFar, thread.id, thread, next)
    runtimeCompletedTurnsByThread = recorded.runtimeCompletedTurnsByThread ?? runtimeCompletedTurnsByThread
    return next
  })

  // The old `threads` array is returned if no row changed, so comparisons by identity see no
  // update.
  return {
    threads: threads.some((thread, index) => thread !== state.threads[index]) ? threads : state.threads,
    pendingByThreadId: prunePendingThreadConfigs(pendingByThreadId, threads),
    runtimeCompletedTurnsByThread,
    lastRuntimeConfigByThreadId: lastConfigs,
    runtimeLaunchConfigByThreadId: rebuild(
      state.runtimeLaunchConfigByThreadId,
      isCovered,
      fresh,
      ({ launchConfig }) => launchConfig,
    ),
    threadMentionToolsAvailableByThreadId: rebuild(
      state.threadMentionToolsAvailableByThreadId,
      isCovered,
      fresh,
      ({ threadMentionToolsAvailable }) => threadMentionToolsAvailable,
    ),
  }
}

/** Replaces the values of all threads that the host's report covers. Other threads keep theirs. */
function rebuild<T>(
  held: Record<string, T>,
  isCovered: (threadId: string) => boolean,
  snapshots: ReadonlyMap<string, ThreadRuntimeSnapshot>,
  valueOf: (snapshot: ThreadRuntimeSnapshot) => T | null | undefined,
): Record<string, T> {
  // A covered thread loses its old value even if its snapshot has none. With a: 1, b: 2 and c: 3
  // held, a and b covered, and only a reported with 5, the result is c: 3 and a: 5.
  const kept = Object.entries(held).filter(([threadId]) => !isCovered(threadId))
  const told = [...snapshots].flatMap(([threadId, snapshot]) => {
    const value = valueOf(snapshot)
    // Only null and undefined count as no value; false is stored.
    return value == null ? [] : [[threadId, value] as const]
  })
  return Object.fromEntries([...kept, ...told])
}

function rowFromSnapshot(
  thread: Thread,
  snapshot: ThreadRuntimeSnapshot,
  hasNewConfig: boolean,
  pendingConfig: PendingThreadConfig | undefined,
  now: string,
): Thread {
  const { status, attention, canResumeWithConfig, sessionRef, threadStatusSource } = snapshot
  // `||` also skips empty strings, so the current time is used if neither timestamp has content.
  const enteredLiveAt = thread.activeTurnStartedAt || thread.updatedAt || now
  // The turn id is cleared unless the status is an active one. An error message survives only
  // while the status is an error, and the old one stays if the host sends none. A missing session
  // reference leaves the held one in place.
  return withFields(thread, {
    status,
    attention,
    ...turnTimesForStatus(thread, status, { enteredLiveAt, nowIso: now }),
    turnId: isTurnActiveStatus(status) ? snapshot.turnId : undefined,
    config: configAfterReport(thread, snapshot, hasNewConfig, pendingConfig),
    canResumeWithConfig,
    errorMessage: status === 'error' ? (snapshot.errorMessage ?? thread.errorMessage) : undefined,
    ...(sessionRef && !isSameSessionRef(thread.sessionRef, sessionRef) && { sessionRef }),
    ...(threadStatusSource && { threadStatusSource }),
    ...reportedOptions(thread, snapshot),
  })
}

function isSameSessionRef(held: SessionRef | undefined, reported: SessionRef): boolean {
  // A missing discovery time equals an empty one, so that difference alone doesn't replace the
  // held reference.
  return (
    held?.providerSessionId === reported.providerSessionId &&
    (held.discoveredAt ?? '') === (reported.discoveredAt ?? '') &&
    held.executionIdentity === reported.executionIdentity
  )
}

/**
 * Whether a thread keeps its state although the host's report of running agents doesn't contain it. The
 * report doesn't include every running agent.
 */
function keepsState(
  thread: Thread,
  knownThreadIds: ReadonlySet<string> | undefined,
  { preserveHostOwnedRootRows = false }: HostOwnedOptions,
): boolean {
  // If `knownThreadIds` is omitted, the list covers all threads, and only the other conditions
  // protect a missing one.
  return (
    thread.remoteServerId !== undefined ||
    thread.threadStatusSource === 'server' ||
    preserveHostOwnedRootRows ||
    (knownThreadIds !== undefined && !knownThreadIds.has(thread.id)) ||
    thread.status === 'launching'
  )
}

function rowWithoutSnapshot(thread: Thread, pending: PendingThreads) {
  // These threads keep their status, and an error its message; only leftover session options are
  // cleared.
  if (thread.status === 'inactive' || thread.status === 'error') {
    return {
      thread: thread.sessionConfigOptions ? { ...thread, sessionConfigOptions: null } : thread,
      pending,
    }
  }
  // The caller must store the returned pending record along with the row.
  return reconcileSnapshotThread(thread, { ...thread, ...withoutSession }, pending)
}
