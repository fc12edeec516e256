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

/** A change of a thread's state. Null removes a field. */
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
  /** The user has stopped the agent, and doesn't need to be notified of its end. */
  isStopped?: boolean | undefined
}

/**
 * All reports of agents reach the clients through this feed. Everything is stored first, then numbered and
 * sent. Events go out at once, unless there are so many that batching them saves work.
 */
export type ThreadFeed = {
  record(threadId: string, events: readonly RuntimeEvent[]): void
  /** Stores events in the open transaction, and sends them after the commit. */
  recordNow(threadId: string, events: readonly RuntimeEvent[]): void
  /** Stores and sends the batched events. */
  flush(): void
  /**
   * Updates a thread's row. If the disk is full, the change is stored later, once all earlier events are
   * stored.
   */
  update(threadId: string, change: RuntimeChange): void
  /** Updates a thread's row in the open transaction. */
  updateNow(threadId: string, change: RuntimeChange): void
}

const GATHER_MS = 16
const RETRY_MS = 1000
const BRIEF_STALL_MS = 3000
/** Events are batched when more reports than this arrive within the span: about 300 a second. */
const PRESSURE = { reports: 30, spanMs: 100 }

export function createThreadFeed(host: HostContext, histories: Histories): ThreadFeed {
  const { store, catalog, events, log } = host
  const announceOutcome = announceOutcomes(host)
  const gathered = new Map<string, RuntimeEvent[]>()
  /** The times of the agents' latest reports, the oldest first. Shows whether events have to be batched. */
  const arrivals: number[] = []
  /** Changes of rows that aren't stored yet, the oldest first. */
  const changes: { threadId: string; change: RuntimeChange }[] = []
  let cancelFlush: (() => void) | undefined
  let stalledAt: number | undefined
  let toldReason: string | undefined

  /**
   * Tells the clients when events can't be stored, and when they can again. The agents keep working, but the
   * user sees no progress. Brief stalls aren't reported.
   */
  function reportStall(reason: string | undefined): void {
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
      reportStall(undefined)
    } catch (error) {
      // If storing the events fails, for instance on a full disk, they aren't sent either, and are kept for
      // the next attempt.
      flushLater(RETRY_MS)
      reportStall(explainDiskFailure(error)?.message)
      throw error
    }
  }

  function storeEvents(): void {
    const stored: RuntimeEventBatch[] = []
    try {
      for (const [threadId, list] of gathered) {
        // An agent may still report after its thread was deleted.
        if (catalog.thread(threadId)) {
          const fitted = fitEvents(threadId, list)
          // If the events can't be stored now, for instance on a full disk, they are kept for the next
          // attempt. So keep them in their shortened form.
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
        // Clients remove `interruptedTurn` themselves when work begins, so only send it if there is one.
        ...(interruptedTurn && { interruptedTurn }),
        // `completedTurn` has the turn's times as the host measured them. Without it, clients would use the
        // time at which they got the event.
        ...(completedTurn && { completedTurn }),
        status: change.status ?? thread.status,
        attention: change.attention ?? thread.attention,
      })
      if (!isStopped) announceOutcome(thread, next)
      // The event lacks some of what a finished turn changes, so send the thread's new row, too.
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

  /**
   * Stores events. If an event can't be stored, a notice takes its place, because the event would fail again
   * and again, and block all threads. Throws if the disk has failed, since a retry may help then.
   */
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
      // Wait until the current chunk of the agent's output is handled, so
      // that all its events go out together.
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

/**
 * Applies a change to a thread's row. Options and commands that only the running agent offers aren't stored:
 * with thousands of threads, they would be most of the list.
 */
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
  // Keep `importedFrom`, because the configs of agents and clients lack this field.
  const { importedFrom } = thread.config
  if (importedFrom) next.config = { ...next.config, importedFrom }
  if (interruptedTurn) next.interruptedTurn = interruptedTurn
  else if (interruptedTurn === null) delete next.interruptedTurn
  if (next.status !== 'error') delete next.errorMessage
  if (!isTurnActiveStatus(next.status)) delete next.turnId
  const wasActive = hasTurn(thread)
  const isActive = hasTurn(next)
  // Clients show how long the host has been preparing a worktree, counted from `updatedAt`. So also update it
  // when that begins, although no turn does.
  const getsPlace =
    next.status === 'launching' && next.attention === 'working' && next.status !== thread.status
  if (isActive || wasActive || getsPlace || next.status === 'error') next.updatedAt = now
  if (isActive && !wasActive) {
    next.activeTurnStartedAt = now
    delete next.turnWaitedMs
    // New work reopens a thread that the user has marked as done.
    next.done = false
    delete next.doneAt
  } else if (!isActive && wasActive) {
    next.lastTurnStartedAt = thread.activeTurnStartedAt ?? now
    next.lastTurnEndedAt = now
    delete next.activeTurnStartedAt
    // The thread stays `finished` until a client has shown it to the user and acknowledges that.
    if (next.status === 'idle') next.status = 'finished'
  }
  return next
}

/**
 * Whether the agent is in a turn. An agent that is only starting isn't, for
 * instance when the user opens an old thread.
 */
export const hasTurn = ({ status }: Pick<Thread, 'status'>) =>
  isTurnActiveStatus(status) && status !== 'launching'
