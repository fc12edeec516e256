import type {
  RuntimeEvent,
  RuntimeEventBatch,
} from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import {
  isTurnActiveStatus,
  type InterruptedTurn,
  type Thread,
} from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import type { Histories } from '../history/histories.ts'
import { noteDeletedSessions } from '../sessionImport/deletedSessions.ts'
import { explainDiskFailure, isDiskFailure, writeIfRoom } from '../store/diskFailure.ts'
import { announceOutcomes } from './announceOutcomes.ts'
import { fitEvents, leftOutNotice, splitIntoFrames } from './fitEvents.ts'

/** A change of what a thread is doing. Null removes a member. */
export type RuntimeChange = Partial<
  Pick<
    Thread,
    | 'status'
    | 'attention'
    | 'config'
    | 'sessionRef'
    | 'slashCommands'
    | 'errorMessage'
    | 'turnId'
    | 'turnWaitedMs'
  >
> & {
  sessionConfigOptions?: Thread['sessionConfigOptions']
  launchConfig?: Thread['config']
  interruptedTurn?: InterruptedTurn | null
  /** By the user, who needs not be told that it has ended. */
  isStopped?: boolean | undefined
}

/**
 * The one road from an agent to the clients: everything is stored first, then numbered and sent. An event goes
 * out at once, unless so many come that gathering them for a moment saves work.
 */
export type ThreadFeed = {
  record(threadId: string, events: readonly RuntimeEvent[]): void
  /** Stores events as a part of the open transaction: they are gone with it when it fails. */
  recordNow(threadId: string, events: readonly RuntimeEvent[]): void
  /** Stores and sends what was gathered. */
  flush(): void
  /** Says what a thread is doing. What the disk has no room for waits, like the events before it. */
  update(threadId: string, change: RuntimeChange): void
  /** The same as a part of the open transaction. */
  updateNow(threadId: string, change: RuntimeChange): void
}

const GATHER_MS = 16
const RETRY_MS = 1000
const BRIEF_STALL_MS = 3000
/** More reports than these within the span are pressure: about 300 a second. */
const PRESSURE = { reports: 30, spanMs: 100 }

export function createThreadFeed(host: HostContext, histories: Histories): ThreadFeed {
  const { store, catalog, events, log } = host
  const announceOutcome = announceOutcomes(host)
  const gathered = new Map<string, RuntimeEvent[]>()
  /** When the latest reports came, the oldest first. */
  const arrivals: number[] = []
  /** The oldest first. */
  const changes: { threadId: string; change: RuntimeChange }[] = []
  let cancelFlush: (() => void) | undefined
  let stalledAt: number | undefined
  let toldReason: string | undefined

  /** Agents go on, and whoever looks on sees them stand still. */
  function tellOfStall(reason: string | undefined): void {
    stalledAt = reason === undefined ? undefined : (stalledAt ?? Date.now())
    const isBrief = stalledAt !== undefined && Date.now() - stalledAt < BRIEF_STALL_MS
    if (reason === toldReason || isBrief) return
    toldReason = reason
    events.publish({ type: 'history-stalled', reason: reason ?? null })
  }

  function flush(): void {
    cancelFlush?.()
    cancelFlush = undefined
    try {
      storeEvents()
      for (let next; (next = changes.shift());) storeChange(next)
      tellOfStall(undefined)
    } catch (error) {
      // A full disk, for instance. Nothing of this was sent, so nothing is lost yet.
      flushLater(RETRY_MS)
      tellOfStall(explainDiskFailure(error)?.message)
      throw error
    }
  }

  function storeEvents(): void {
    const stored: RuntimeEventBatch[] = []
    try {
      for (const [threadId, list] of gathered) {
        // An agent may still report when its thread is gone.
        if (catalog.thread(threadId)) {
          const fitted = fitEvents(threadId, list)
          // Should they have to wait, they do so in their short form.
          gathered.set(threadId, fitted)
          stored.push({ threadId, events: storeOrReplace(threadId, fitted) })
        }
        gathered.delete(threadId)
      }
    } finally {
      publish(stored)
    }
  }

  function updateNow(threadId: string, change: RuntimeChange): void {
    const thread = catalog.thread(threadId)
    if (!thread) return
    const next = changedThread(thread, change)
    const hasNewSession = next.sessionRef?.providerSessionId !== thread.sessionRef?.providerSessionId
    const completedTurn = store.quickTransaction(() => {
      if (hasNewSession) noteDeletedSessions(store, [thread])
      catalog.saveThread(next)
      const { lastTurnStartedAt, lastTurnEndedAt, turnWaitedMs } = next
      if (!lastTurnStartedAt || !lastTurnEndedAt || lastTurnEndedAt === thread.lastTurnEndedAt)
        return undefined
      return histories.addTurn(threadId, {
        startedAt: lastTurnStartedAt,
        endedAt: lastTurnEndedAt,
        waitedMs: turnWaitedMs,
        ...(change.isStopped && { wasStopped: true }),
      })
    })
    const { interruptedTurn, isStopped, ...told } = change
    store.afterCommit(() => {
      events.publish({
        type: 'thread-state',
        threadId,
        agentKind: next.agentKind,
        canResumeWithConfig: next.canResumeWithConfig,
        threadStatusSource: 'server',
        updatedAt: next.updatedAt,
        ...told,
        // Clients clear it themselves when work begins; a null would tell them of an interruption.
        ...(interruptedTurn && { interruptedTurn }),
        // By their own clocks they would count from when they heard of it.
        ...(completedTurn && { completedTurn }),
        status: change.status ?? thread.status,
        attention: change.attention ?? thread.attention,
      })
      if (!isStopped) announceOutcome(thread, next)
      // The row says more than the event: see there.
      if (next.status === 'finished') events.publish({ type: 'remote-threads-changed', rows: [next] })
    })
  }

  function storeChange(next: (typeof changes)[number]): void {
    try {
      updateNow(next.threadId, next.change)
    } catch (error) {
      if (isDiskFailure(error)) changes.unshift(next)
      throw error
    }
  }

  /** What fails for another reason than the disk would fail again and again, and hold up all threads. */
  function storeOrReplace(threadId: string, list: RuntimeEvent[]): RuntimeEvent[] {
    try {
      store.quickTransaction(() => histories.apply(threadId, list))
      return list
    } catch (error) {
      if (isDiskFailure(error)) throw error
      if (list.length > 1) return list.flatMap((event) => storeOrReplace(threadId, [event]))
      const notice = leftOutNotice(threadId)
      histories.apply(threadId, notice)
      return notice
    }
  }

  function publish(stored: readonly RuntimeEventBatch[]): void {
    store.afterCommit(() => {
      for (const batches of splitIntoFrames(stored)) {
        events.publish({ type: 'thread-runtime-events-multi', batches })
      }
    })
  }

  function flushLater(delayMs: number): void {
    if (cancelFlush) return
    const run = () => {
      try {
        flush()
      } catch (error) {
        log('history', `Events could not be stored: ${error instanceof Error ? error.message : error}`)
      }
    }
    if (delayMs === 0) {
      // Not in the middle of what is being read: all of one piece of the agent's output goes out together.
      const immediate = setImmediate(run)
      cancelFlush = () => clearImmediate(immediate)
    } else {
      const timer = setTimeout(run, delayMs).unref()
      cancelFlush = () => clearTimeout(timer)
    }
  }

  function isUnderPressure(): boolean {
    const now = performance.now()
    return arrivals.push(now) > PRESSURE.reports && now - arrivals.shift()! < PRESSURE.spanMs
  }

  return {
    record(threadId, list) {
      if (list.length === 0) return
      const known = gathered.get(threadId)
      if (known) known.push(...list)
      else gathered.set(threadId, [...list])
      flushLater(isUnderPressure() ? GATHER_MS : 0)
    },
    recordNow(threadId, list) {
      if (list.length === 0) return
      histories.apply(threadId, list)
      publish([{ threadId, events: [...list] }])
    },
    flush,
    update(threadId, change) {
      changes.push({ threadId, change })
      writeIfRoom(flush)
    },
    updateNow,
  }
}

/** What the live session offers is told, not kept: with thousands of threads it would be most of the list. */
function changedThread(
  thread: Thread,
  {
    interruptedTurn,
    slashCommands: _live,
    sessionConfigOptions: _too,
    launchConfig: _also,
    isStopped: _passing,
    ...change
  }: RuntimeChange,
): Thread {
  const now = new Date().toISOString()
  const next: Thread = { ...thread, ...change }
  // Neither agents nor composers know where a thread came from.
  const { importedFrom } = thread.config
  if (importedFrom) next.config = { ...next.config, importedFrom }
  if (interruptedTurn) next.interruptedTurn = interruptedTurn
  else if (interruptedTurn === null) delete next.interruptedTurn
  if (next.status !== 'error') delete next.errorMessage
  if (!isTurnActiveStatus(next.status)) delete next.turnId
  const wasActive = hasTurn(thread)
  const isActive = hasTurn(next)
  // Clients count from it how long a place has been made ready for the agent, which is no turn.
  const getsPlace =
    next.status === 'launching' && next.attention === 'working' && next.status !== thread.status
  if (isActive || wasActive || getsPlace || next.status === 'error') next.updatedAt = now
  if (isActive && !wasActive) {
    next.activeTurnStartedAt = now
    delete next.turnWaitedMs
    // Work on it goes on, whatever the user had decided before.
    next.done = false
    delete next.doneAt
  } else if (!isActive && wasActive) {
    next.lastTurnStartedAt = thread.activeTurnStartedAt ?? now
    next.lastTurnEndedAt = now
    delete next.activeTurnStartedAt
    // Clients say `idle` when they show the thread; whoever comes later should find that something ended.
    if (next.status === 'idle') next.status = 'finished'
  }
  return next
}

/** An agent that only starts again, as for somebody who looks at an old thread, has no turn, and is no news. */
export const hasTurn = ({ status }: Pick<Thread, 'status'>) =>
  isTurnActiveStatus(status) && status !== 'launching'
