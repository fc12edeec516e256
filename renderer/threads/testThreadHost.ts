import type { ThreadRuntimeUpdate } from '../contracts/records/hosts/hostEvent.ts'
import type { RuntimeEvent, RuntimeItemType } from '../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../contracts/records/threads/threadSnapshot.ts'
import { EventSequenceTracker } from '../runtime/connections/eventSequenceTracker.ts'
import {
  advanceRuntimeHistoryScan,
  beginRuntimeHistoryScan,
  usableRuntimeHistoryScan,
} from '../runtime/history/historyScans.ts'
import { testThread } from '../state/app/testStore.ts'
import { useAppStore } from '../state/app/store.ts'
import { beginThreadHistoryInstall } from './history/snapshots/beginThreadHistoryInstall.ts'
import { writeCompletedTurns } from './history/completedTurnTimes.ts'
import { installThreadSnapshot } from './history/snapshots/installThreadSnapshot.ts'
import type { HistoryResumeProvider, LoadThreadHistoryFromHost, ThreadPorts } from './ports.ts'
import { intakeSupervisorEvent } from './events/intakeSupervisorEvent.ts'
import { reduceRuntimeEventBatches, type ReducedState } from '../state/conversation/items/reduce.ts'
import { emptyRuntimeState } from '../state/conversation/items/runtimeSlice.ts'
import { recordReportedTurn } from '../state/conversation/items/turns.ts'
import type { CompletedTurn, RuntimeItem } from '../state/conversation/items/types.ts'

/*
 * A test host with one thread. Like a real host, it builds the thread's items from its own events, numbers
 * the events, and answers history reads with a delay. In the end, the window must show exactly what the host
 * has.
 */

const AUTHORITY = 'test-host'

type EventFields<Event = RuntimeEvent> = Event extends RuntimeEvent ? Omit<Event, 'threadId'> : never

export class TestThreadHost {
  thread: Thread
  readonly session = new EventSequenceTracker()
  seq = 0
  reads = 0
  answerDelayMs = 50
  /** Number of items in one answer. Older ones are paged. */
  pageSize = Infinity
  /**
   * Sequence number of the newest event about the thread's status. The client applies these events even
   * before it has loaded the thread's history.
   */
  #reportedSeq = 0
  /** Whether this host can return only what has changed since the client's last read. */
  tellsChanges = false
  #state: ReducedState
  readonly #log: { seq: number; events: RuntimeEvent[] }[] = []

  constructor(threadId = 't1', fields: Partial<Thread> = {}) {
    this.thread = testThread(threadId, fields)
    this.#state = { ...emptyRuntimeState(), threads: [] }
  }

  get items(): RuntimeItem[] {
    const { id } = this.thread
    return (this.#state.runtimeItemIdsByThread[id] ?? []).map(
      (itemId) => this.#state.runtimeItemsByIdByThread[id]![itemId]!,
    )
  }

  /** Records events as one numbered message. Call the returned function to deliver it to the window. */
  record(...fields: EventFields[]): () => void {
    const { id: threadId } = this.thread
    const events = fields.map((each) => ({ ...each, threadId }) as RuntimeEvent)
    Object.assign(this.#state, reduceRuntimeEventBatches(this.#state, [{ threadId, events }]))
    const seq = ++this.seq
    this.#log.push({ seq, events })
    return () => {
      intakeSupervisorEvent(
        { type: 'thread-runtime-events-multi', batches: [{ threadId, events }] },
        { runtimeSequence: seq },
      )
    }
  }

  emit(...fields: EventFields[]): void {
    this.record(...fields)()
  }

  /** Changes the thread's status and reports it. */
  report(status: Thread['status'], more: Partial<ThreadRuntimeUpdate> = {}): void {
    this.thread = { ...this.thread, status }
    this.#send({ type: 'thread-state', status, attention: 'none', canResumeWithConfig: true, ...more })
  }

  /** Ends the agent's turn and reports it. */
  endTurn(): void {
    const { id } = this.thread
    const [startedAt, endedAt] = [new Date().toISOString(), new Date(Date.now() + 1).toISOString()]
    const completedTurn = { startedAt, endedAt, anchorItemId: this.items.at(-1)?.id ?? null }
    Object.assign(this.#state, recordReportedTurn(this.#state, id, completedTurn))
    this.report('idle', { completedTurn })
  }

  get turns(): CompletedTurn[] {
    return this.#state.runtimeCompletedTurnsByThread[this.thread.id] ?? []
  }

  /** Sends the event with which a host reports that it has reset a thread. The thread's history stays. */
  reset(): void {
    this.#send({ type: 'thread-reset' })
  }

  #send(event: object): void {
    const { id: threadId } = this.thread
    this.#reportedSeq = ++this.seq
    intakeSupervisorEvent({ ...event, threadId }, { runtimeSequence: this.seq })
  }

  async read(): Promise<ThreadSnapshot> {
    this.reads++
    const delay = () => new Promise((resolve) => setTimeout(resolve, this.answerDelayMs / 2))
    await delay()
    const snapshot = this.snapshot()
    await delay()
    return snapshot
  }

  snapshot(fields: Partial<ThreadSnapshot> = {}): ThreadSnapshot {
    const first = Math.max(0, this.items.length - this.pageSize)
    return {
      thread: this.thread,
      runtimeItems: this.items.slice(first) as ThreadSnapshot['runtimeItems'],
      runtimeNextCursor: first || null,
      completedTurns: writeCompletedTurns(this.turns),
      completedTurnsNextCursor: null,
      contextUsage: null,
      snapshotSeq: this.seq,
      ...fields,
    }
  }

  /** Returns the functions through which the window loads a thread's history from this host. */
  ports(): Partial<ThreadPorts> {
    return {
      loadThreadHistoryFromHost: this.#load,
      historyResumeProvider: { resume: this.#resume, resumeAuthority: () => AUTHORITY },
      hostSessionOf: () => ({ hostId: this.thread.id, session: this.session }),
    }
  }

  #load: LoadThreadHistoryFromHost = async (threadId, { signal, page, beforeInstall }) => {
    const scan = beginRuntimeHistoryScan(threadId, AUTHORITY)
    const install = beginThreadHistoryInstall(threadId, signal)
    const requests = useAppStore.getState().runtimeRequestsByThread[threadId] ?? []
    try {
      const snapshot = page ?? (await this.read())
      if (signal.aborted || beforeInstall?.() === false) return { kind: 'stale' }
      const { installedAuthoritativeHistory: authoritative, declinedForNewerLiveTail = false } =
        installThreadSnapshot(snapshot, {
          fromServer: true,
          lastSeenEventSeq: Math.max(this.#reportedSeq, this.session.threadSequence(threadId) ?? 0),
          runtimeFramesHeld: true,
          installingSignal: signal,
          openRequestIdsAtReadStart: new Set(requests.map(({ requestId }) => requestId)),
        })
      if (authoritative) {
        scan.finish('cursor', snapshot.snapshotSeq)
        this.session.recordApplied(snapshot.snapshotSeq, [threadId])
        install.complete(snapshot.snapshotSeq)
      }
      return { kind: 'installed', authoritative, declinedForNewerLiveTail }
    } finally {
      scan.cancel()
      install.cancel()
    }
  }

  #resume: HistoryResumeProvider['resume'] = ({ id }, { arbitration, isCurrent }) => {
    const scan = usableRuntimeHistoryScan(id, AUTHORITY)
    if (!this.tellsChanges || !scan || arbitration.hasUnsequenced(id)) return undefined
    return this.read().then(({ snapshotSeq }) => {
      if (!isCurrent()) return { kind: 'stale' }
      for (const { seq, events } of this.#log) {
        const isNews = seq > scan.appliedSeq && seq <= snapshotSeq
        if (isNews) useAppStore.getState().applyRuntimeEvents(id, events)
      }
      arbitration.discardThroughSequence(id, snapshotSeq, 'loopback')
      this.session.recordApplied(snapshotSeq, [id])
      return {
        kind: 'applied',
        applied: advanceRuntimeHistoryScan(id, scan, 'cursor', snapshotSeq),
        snapshotSeq,
      }
    })
  }
}

/** The items of the window's store, in order. */
export function shownItems(threadId = 't1'): RuntimeItem[] {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  return (runtimeItemIdsByThread[threadId] ?? []).map((id) => runtimeItemsByIdByThread[threadId]![id]!)
}

/** Returns what users see of these items, so that tests can compare histories. */
export function transcript(items: readonly RuntimeItem[]): string[] {
  return items.map(
    ({ id, state, streams }) =>
      `${id} ${state === 'completed' ? 'done' : 'open'} ${streams.assistant_text ?? ''}`,
  )
}

export const started = (itemId: string, itemType: RuntimeItemType = 'assistant_message') =>
  ({ type: 'item.started', itemId, itemType, payload: {} }) as const
export const said = (itemId: string, delta: string) =>
  ({ type: 'content.delta', itemId, stream: 'assistant_text', delta }) as const
export const completed = (itemId: string) => ({ type: 'item.completed', itemId }) as const
