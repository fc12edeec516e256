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

/** A change of what a thread is doing. Null removes a member. */
export type RuntimeChange = Partial<
  Pick<Thread, 'status' | 'attention' | 'config' | 'sessionRef' | 'slashCommands' | 'errorMessage'>
> & {
  sessionConfigOptions?: Thread['sessionConfigOptions']
  interruptedTurn?: InterruptedTurn | null
}

/**
 * The one road from an agent to the clients: everything is stored first, then numbered and sent. Events are
 * gathered for a moment, since agents report in single words.
 */
export type ThreadFeed = {
  record(threadId: string, events: readonly RuntimeEvent[]): void
  /** Stores and sends what was gathered. */
  flush(): void
  update(threadId: string, change: RuntimeChange): void
}

const GATHER_MS = 16
const RETRY_MS = 1000

export function createThreadFeed(host: HostContext, histories: Histories): ThreadFeed {
  const { store, catalog, events, log } = host
  let gathered = new Map<string, RuntimeEvent[]>()
  let timer: NodeJS.Timeout | undefined

  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    if (gathered.size === 0) return
    // An agent may still report when its thread is gone.
    const batches: RuntimeEventBatch[] = [...gathered]
      .filter(([threadId]) => catalog.thread(threadId))
      .map(([threadId, list]) => ({ threadId, events: joinDeltas(list).map(withoutFlood) }))
    // Should they have to wait, they do so in their short form.
    gathered = new Map(batches.map((batch) => [batch.threadId, [...batch.events]]))
    store.transaction(() => {
      for (const batch of batches) histories.apply(batch.threadId, batch.events)
    })
    gathered = new Map()
    if (batches.length === 0) return
    store.afterCommit(() => events.publish({ type: 'thread-runtime-events-multi', batches }))
  }

  function flushLater(delayMs = GATHER_MS): void {
    timer ??= setTimeout(() => {
      try {
        flush()
      } catch (error) {
        // A full disk, for instance. Nothing was sent, so nothing is lost yet: try again.
        log('history', `Events could not be stored: ${error instanceof Error ? error.message : error}`)
        flushLater(RETRY_MS)
      }
    }, delayMs)
  }

  return {
    record(threadId, list) {
      if (list.length === 0) return
      const known = gathered.get(threadId)
      if (known) known.push(...list)
      else gathered.set(threadId, [...list])
      flushLater()
    },
    flush,
    update(threadId, change) {
      flush()
      const thread = catalog.thread(threadId)
      if (!thread) return
      const next = changedThread(thread, change)
      store.transaction(() => {
        catalog.saveThread(next)
        if (next.lastTurnStartedAt && next.lastTurnEndedAt !== thread.lastTurnEndedAt) {
          histories.addTurn(threadId, next.lastTurnStartedAt, next.lastTurnEndedAt!)
        }
      })
      const { interruptedTurn, ...told } = change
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
          status: change.status ?? thread.status,
          attention: change.attention ?? thread.attention,
        })
        // The row says more than the event: see there.
        if (next.status === 'finished') events.publish({ type: 'remote-threads-changed' })
      })
    },
  }
}

/** What the live session offers is told, not kept: with thousands of threads it would be most of the list. */
function changedThread(
  thread: Thread,
  { interruptedTurn, slashCommands: _live, sessionConfigOptions: _too, ...change }: RuntimeChange,
): Thread {
  const now = new Date().toISOString()
  const next: Thread = { ...thread, ...change, updatedAt: now }
  if (interruptedTurn) next.interruptedTurn = interruptedTurn
  else if (interruptedTurn === null) delete next.interruptedTurn
  if (next.status !== 'error') delete next.errorMessage
  const wasActive = isTurnActiveStatus(thread.status)
  const isActive = isTurnActiveStatus(next.status)
  if (isActive && !wasActive) {
    next.activeTurnStartedAt = now
    // Work on it goes on, whatever the user had decided before.
    next.done = false
    delete next.doneAt
  } else if (!isActive && wasActive) {
    next.lastTurnStartedAt = thread.activeTurnStartedAt ?? now
    next.lastTurnEndedAt = now
    delete next.activeTurnStartedAt
    // Clients say `idle` when they show the thread; whoever comes later should find that something ended.
    if (next.status === 'idle' && thread.status !== 'launching') next.status = 'finished'
  }
  return next
}

/** Words of one text that came one after the other become one event. */
function joinDeltas(events: readonly RuntimeEvent[]): RuntimeEvent[] {
  const joined: RuntimeEvent[] = []
  for (const event of events) {
    const last = joined.at(-1)
    const continues =
      event.type === 'content.delta' &&
      last?.type === 'content.delta' &&
      last.itemId === event.itemId &&
      last.stream === event.stream
    if (!continues) joined.push(event)
    else if (event.replace) joined[joined.length - 1] = event
    else joined[joined.length - 1] = { ...last, delta: last.delta + event.delta }
  }
  return joined
}

/** More than anyone can read of what a command prints in one moment. */
const MAX_OUTPUT_AT_ONCE = 64_000

/** A command that prints as fast as it can would keep host, disk and windows busy with text that nobody sees. */
function withoutFlood(event: RuntimeEvent): RuntimeEvent {
  const isFlood =
    event.type === 'content.delta' &&
    event.stream === 'command_output' &&
    event.delta.length > MAX_OUTPUT_AT_ONCE &&
    !event.replace
  if (!isFlood) return event
  const dropped = event.delta.length - MAX_OUTPUT_AT_ONCE
  const rest = event.delta.slice(-MAX_OUTPUT_AT_ONCE)
  return { ...event, delta: `\n[... ${dropped} characters left out ...]\n${rest}` }
}
