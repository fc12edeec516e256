import { PerHost } from './connectedHost.ts'
import { raiseConnectionGeneration } from './connectionGeneration.ts'
import { EventSequenceTracker } from './eventSequenceTracker.ts'

/*
 * How far this window followed each paired host's events. There are two marks. The connection's own sequence is
 * where a new socket goes on: every event up to it reached this window. The session's resume mark also rises
 * when a single thread was read, so a socket that went on from there would miss events of the other threads.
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
/** Across all connections, so that no generation ever comes back. */
let lastGeneration = 0

/** The record of applied events that a thread's history readers compare with. */
export function pairedHostSession(connectionKey: string): EventSequenceTracker {
  return sequencesOf(connectionKey).session
}

export function connectionSequence(connectionKey: string): number {
  return connections.get(connectionKey)?.sequence ?? 0
}

/** Changes when the host's numbering was taken up anew: what a running read brings then belongs to the past. */
export function connectionSequenceGeneration(connectionKey: string): number {
  return sequencesOf(connectionKey).generation
}

/** After an event was handled. */
export function bumpConnectionSequence(connectionKey: string, sequence: number): void {
  const known = sequencesOf(connectionKey)
  known.sequence = Math.max(known.sequence, sequence)
}

/**
 * A snapshot of the host's rows gives the first socket its start. Later ones change nothing: they hold no events
 * of threads, so a socket that went on from there would miss some. False when the snapshot belongs to another
 * numbering than `generation` or than the one known by now.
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

/** The host says where its numbering stands; the next socket goes on from here. */
export function setConnectionResumePoint(
  connectionKey: string,
  sequence: number,
  epoch: string | undefined,
): void {
  const known = sequencesOf(connectionKey)
  known.sequence = sequence
  known.session.bindResume(sequence, epoch)
}

/** The host could not give what was missed: everything read from it so far has to be read again. */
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

/** Names the history that a thread's scans belong to: sequences of another epoch mean other events. */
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
