import { PerHost } from '../../runtime/connections/connectedHost.ts'

/*
 * The newest events that touched a host's rows. A list that was read before such an event must not undo it. Events of
 * conversations are counted where they are applied, since they may wait for a while.
 */

interface RowSequences {
  /** By host thread id: how the thread stands. */
  threads: Map<string, number>
  /** By host thread id: its row came along. That says nothing of what only the thread's history has. */
  rows: Map<string, number>
  /** Rows were added, removed or renamed. */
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

/** The newest event that the thread's row here knows of. */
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

/** The host's numbering began anew. */
export function forgetRowSequences(connectionKey: string): void {
  byConnection.end(connectionKey)
}

function sequencesOf(connectionKey: string): RowSequences {
  return byConnection.getOrMake(connectionKey, () => ({ threads: new Map(), rows: new Map(), catalog: 0 }))
}
