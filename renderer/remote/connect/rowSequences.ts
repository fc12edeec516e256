import { PerHost } from '../../runtime/connections/connectedHost.ts'

/*
 * The latest events that changed a host's projects and threads. They show whether a list was read before such
 * a change, and must not undo it. Events that only continue a conversation are recorded elsewhere, when they
 * are applied, because they may be queued for a while.
 */

interface RowSequences {
  /** The number of the last event that changed each thread's state, keyed by the host's thread id. */
  threads: Map<string, number>
  /**
   * The number of the last event that changed the thread's entry in the host's list of threads. Keyed by the
   * host's thread id. Events that only change the conversation don't count.
   */
  rows: Map<string, number>
  /** The number of the last event that added, removed or renamed a project or thread. */
  catalog: number
}

const byConnection = new PerHost<RowSequences>()

export function noteThreadStateSequence(connectionKey: string, hostThreadId: string, sequence: number): void {
  sequencesOf(connectionKey).threads.set(hostThreadId, sequence)
}

export function threadStateSequence(connectionKey: string, hostThreadId: string): number | undefined {
  return byConnection.get(connectionKey)?.threads.get(hostThreadId)
}

export function noteChangedRowSequence(connectionKey: string, hostThreadId: string, sequence: number): void {
  sequencesOf(connectionKey).rows.set(hostThreadId, sequence)
}

export function changedRowSequence(connectionKey: string, hostThreadId: string): number | undefined {
  return byConnection.get(connectionKey)?.rows.get(hostThreadId)
}

/** Returns the number of the last event that is included in the local state of the thread. */
export function rowSequence(connectionKey: string, hostThreadId: string): number {
  const state = threadStateSequence(connectionKey, hostThreadId) ?? 0
  return Math.max(state, changedRowSequence(connectionKey, hostThreadId) ?? 0)
}

export function noteCatalogChangeSequence(connectionKey: string, sequence: number): void {
  sequencesOf(connectionKey).catalog = sequence
}

export function catalogChangeSequence(connectionKey: string): number {
  return byConnection.get(connectionKey)?.catalog ?? 0
}

/**
 * Forgets which events have changed a host's projects and threads. Call when the host's event numbering
 * restarts.
 */
export function forgetRowSequences(connectionKey: string): void {
  byConnection.end(connectionKey)
}

function sequencesOf(connectionKey: string): RowSequences {
  return byConnection.getOrMake(connectionKey, () => ({ threads: new Map(), rows: new Map(), catalog: 0 }))
}
