import { PerHost } from './connectedHost.ts'
import { raiseConnectionGeneration } from './connectionGeneration.ts'
import { EventSequenceTracker } from './eventSequenceTracker.ts'

/*
 * Tracks how far this window has followed each paired host's events. `sequence` is the last event that was
 * handled for the whole connection, and the next socket resumes after it. The resume mark of `session` can be
 * higher, because reading a single thread raises it, too. A socket that resumed there would miss events of
 * other threads.
 */

interface Sequences {
  session: EventSequenceTracker
  sequence: number
  generation: number
}

const connections = new PerHost<Sequences>(({ session }) => {
  session.clearApplied()
  session.clearResume()
})
/** The generation numbers of all connections come from this counter, so that none is ever reused. */
let lastGeneration = 0

/**
 * Returns the record of the host's events that this window has applied. The code that reads a thread's
 * history compares its results with that record.
 */
export function pairedHostSession(connectionKey: string): EventSequenceTracker {
  return sequencesOf(connectionKey).session
}

export function connectionSequence(connectionKey: string): number {
  return connections.get(connectionKey)?.sequence ?? 0
}

/**
 * Changes when the host can't deliver all missed events, or has restarted their numbering. A read that began
 * under an older generation is stale.
 */
export function connectionSequenceGeneration(connectionKey: string): number {
  return sequencesOf(connectionKey).generation
}

/** Records that an event was handled, so that the next socket resumes after it. */
export function bumpConnectionSequence(connectionKey: string, sequence: number): void {
  const known = sequencesOf(connectionKey)
  known.sequence = Math.max(known.sequence, sequence)
}

/**
 * Sets the event after which the first event socket starts: the last one that the host's list of projects and
 * threads (the snapshot) includes. Later lists don't change that position. They contain no conversations, so
 * messages would be lost if events were skipped. Returns false if events were lost since the list was
 * requested, or if the host has restarted their numbering.
 */
export function adoptSnapshotSequence(
  connectionKey: string,
  snapshot: { sequence: number; epoch?: string; generation?: number },
): boolean {
  const known = sequencesOf(connectionKey)
  const { epoch } = known.session
  const snapshotEpoch = snapshot.epoch ?? epoch
  if (snapshot.generation !== undefined && snapshot.generation !== known.generation) return false
  if (epoch !== undefined && snapshotEpoch !== epoch) return false
  if (known.sequence === 0) setConnectionResumePoint(connectionKey, snapshot.sequence, snapshotEpoch)
  return true
}

export function connectionResumePoint(connectionKey: string): {
  sequence: number
  epoch: string | undefined
} {
  return { sequence: connectionSequence(connectionKey), epoch: connections.get(connectionKey)?.session.epoch }
}

/** The last event that this window has handled from each paired host. */
export function connectionResumePoints(): ReadonlyMap<string, { seq: number; epoch: string | undefined }> {
  return new Map(
    connections.entries().map(([key, { sequence: seq, session }]) => [key, { seq, epoch: session.epoch }]),
  )
}

/** Stores the event after which the next socket resumes, as reported by the host. */
export function setConnectionResumePoint(
  connectionKey: string,
  sequence: number,
  epoch: string | undefined,
): void {
  const known = sequencesOf(connectionKey)
  known.sequence = sequence
  known.session.bindResume(sequence, epoch)
}

/** Makes everything stale that was read from a host. Call when the host couldn't replay the missed events. */
export function restartConnectionSequences(connectionKey: string): void {
  const known = sequencesOf(connectionKey)
  known.session.clearApplied()
  known.generation = ++lastGeneration
  raiseConnectionGeneration(connectionKey)
}

export function forgetConnectionSequences(connectionKey: string): void {
  connections.end(connectionKey)
  raiseConnectionGeneration(connectionKey)
}

/**
 * Identifies the event numbering under which a thread's history was read. Sequences of different epochs can't
 * be compared.
 */
export function pairedHistoryResumeAuthority(connectionKey: string): string {
  return `${connectionKey}\0${connections.get(connectionKey)?.session.epoch ?? ''}`
}

function sequencesOf(connectionKey: string): Sequences {
  return connections.getOrMake(connectionKey, () => ({
    session: new EventSequenceTracker(),
    sequence: 0,
    generation: ++lastGeneration,
  }))
}
