/*
 * Puts threads to rest when their agent stops or the app starts again. Both exported functions
 * return a patch for the store. One closes a single thread, records the turn it was in and drops
 * its runtime entries; the other resets stale rows in bulk and records no turns. Where nothing
 * needs to change, the existing rows are kept, so comparisons by identity see no change.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { recordTurnFromThreadRow, turnTimesForStatus } from '../conversation/items/turns.ts'
import { dropKey, withFields } from '../app/recordKeys.ts'
import type { AppState } from '../app/types.ts'
import { asleep, withoutSession } from './threadStatus.ts'

export type HostOwnedOptions = {
  /** Set if the threads of this machine are stored by a host. Only that host may then change their state. */
  preserveHostOwnedRootRows?: boolean
}

/**
 * An unknown `threadId` leaves the rows alone, since spreading `undefined` adds nothing, but its
 * keyed entries are still dropped.
 */
export function exitThread(state: AppState, threadId: string, now: string): Partial<AppState> {
  const thread = state.threads.find(({ id }) => id === threadId)
  return {
    ...(thread && exitRow(state, thread, now)),
    runtimeLaunchConfigByThreadId: dropKey(state.runtimeLaunchConfigByThreadId, threadId),
    threadMentionToolsAvailableByThreadId: dropKey(state.threadMentionToolsAvailableByThreadId, threadId),
    runtimeBackgroundTasksByThread: dropKey(state.runtimeBackgroundTasksByThread, threadId),
  }
}

function exitRow(state: AppState, thread: Thread, now: string): Partial<AppState> {
  const times = turnTimesForStatus(thread, 'inactive', { enteredLiveAt: now, nowIso: now })
  const hasExited =
    thread.status === 'inactive' && thread.attention === 'none' && !thread.sessionConfigOptions
  // A repeated exit writes no new row. The turn times must add nothing either, so an inactive row
  // whose turn is still open gets closed below.
  if (hasExited && withFields(thread, times) === thread) return {}
  const exited = withFields(thread, { ...withoutSession, threadStatusSource: undefined, ...times })
  return {
    ...recordTurnFromThreadRow(state, thread.id, thread, times),
    threads: state.threads.map((held) => (held === thread ? exited : held)),
  }
}

/**
 * Resets live states from before a restart. They mean nothing until the host reports what is still running.
 */
export function markInactiveOnLaunch(
  state: AppState,
  { preserveHostOwnedRootRows = false }: HostOwnedOptions = {},
): Partial<AppState> {
  // With `preserveHostOwnedRootRows` no row is stale, yet the two launch records are still
  // emptied.
  const isStale = (thread: Thread) =>
    !preserveHostOwnedRootRows &&
    !thread.remoteServerId &&
    thread.threadStatusSource !== 'server' &&
    thread.status !== 'inactive' &&
    thread.status !== 'error'
  return {
    threads: state.threads.some(isStale)
      ? state.threads.map((thread) => (isStale(thread) ? { ...thread, ...asleep } : thread))
      : state.threads,
    runtimeLaunchConfigByThreadId: emptied(state.runtimeLaunchConfigByThreadId),
    threadMentionToolsAvailableByThreadId: emptied(state.threadMentionToolsAvailableByThreadId),
  }
}

function emptied<T>(record: Record<string, T>): Record<string, T> {
  return Object.keys(record).length === 0 ? record : {}
}
