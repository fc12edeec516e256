import { isSameList } from '../contracts/helpers/isSameList.ts'
import { markRuntimeHistoryCoverageLost } from './history/historyScans.ts'
import { isRemoteEntityId } from './values/remoteIds.ts'
import { captureRendererException } from '../frame/telemetry/crashReporting.ts'

/*
 * Hosts report what agents do in a thread only to windows that request its events. Views register the threads
 * they watch here. The event sockets read that list, send it to their host and report which threads they
 * cover.
 */

export type EventInterestKind = 'runtime' | 'terminal'

export interface RendererEventInterestSnapshot {
  readonly terminalThreadIds: readonly string[]
  /**
   * The watched threads, newest first, followed by the ones that views have released last. If there are more
   * than a host accepts, only the events of the first ones are requested.
   */
  readonly runtimeThreadIds: readonly string[]
}

export interface RendererEventInterestHandle {
  /**
   * Resolves when the event sockets have requested the thread's events. Data that is read from the host after
   * that misses no event.
   */
  readonly ready: Promise<void>
  /**
   * Whether this window already received the thread's events before the view registered it, so that the
   * loaded history has no gap.
   */
  readonly continuous: boolean
  release(): void
}

export const MANAGED_EVENT_INTEREST_WIRE = 'managed'

const MAX_RECENT_RUNTIME_WIRE_INTERESTS = 4
/**
 * A thread stays registered this long after the last view has released it. When a view moves to another pane,
 * it unmounts and mounts again, which the host needn't notice.
 */
const RELEASE_DELAY_MS = 250

/**
 * How many views watch each thread, with the most recently opened thread last. At zero, the thread is dropped
 * after a delay.
 */
const retained: Record<EventInterestKind, Map<string, number>> = { runtime: new Map(), terminal: new Map() }
const pendingReleases: Record<EventInterestKind, Map<string, ReturnType<typeof setTimeout>>> = {
  runtime: new Map(),
  terminal: new Map(),
}
/**
 * The threads that views have released last, which are likely to be opened again. The most recent one is
 * last.
 */
const recentRuntime = new Set<string>()
const coverageByWire = new Map<string, ReadonlySet<string>>()

export function retainRendererEventInterest(
  kind: EventInterestKind,
  threadId: string,
): RendererEventInterestHandle {
  const counts = retained[kind]
  const count = counts.get(threadId) ?? 0
  const pendingRelease = pendingReleases[kind].get(threadId)
  const wasRecent = kind === 'runtime' && recentRuntime.delete(threadId)
  if (wasRecent) recentRuntime.add(threadId)
  const existed = pendingRelease !== undefined || count > 0 || wasRecent
  const wasNewest = lastKey(counts) === threadId

  clearTimeout(pendingRelease)
  pendingReleases[kind].delete(threadId)
  counts.delete(threadId)
  counts.set(threadId, count + 1)
  if (!wasNewest || (count === 0 && pendingRelease === undefined)) notify()

  let isReleased = false
  return {
    ready,
    get continuous() {
      return existed && (kind === 'terminal' || isRendererRuntimeInterestWireCovered(threadId))
    },
    release() {
      if (!isReleased) release(kind, threadId)
      isReleased = true
    },
  }
}

export function snapshotRendererEventInterests(): RendererEventInterestSnapshot {
  const runtime = new Set([...retained.runtime.keys()].reverse())
  for (const threadId of [...recentRuntime].reverse()) runtime.add(threadId)
  return { terminalThreadIds: [...retained.terminal.keys()].sort(), runtimeThreadIds: [...runtime] }
}

/** The listener receives each new list of watched threads once, in order. */
export function subscribeRendererEventInterests(
  listener: (snapshot: RendererEventInterestSnapshot) => void,
): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function rememberRecentRuntimeWireInterest(threadId: string): void {
  recentRuntime.delete(threadId)
  recentRuntime.add(threadId)
  for (const oldest of recentRuntime) {
    if (recentRuntime.size <= MAX_RECENT_RUNTIME_WIRE_INTERESTS) break
    recentRuntime.delete(oldest)
  }
  notify()
}

export function forgetRecentRuntimeWireInterest(threadId: string): void {
  if (recentRuntime.delete(threadId)) notify('macrotask')
}

/**
 * Records the threads whose events the host now sends over an event socket. Without ids, the socket was
 * closed.
 */
export function noteRendererEventInterestWireCoverage(
  threadIds: Iterable<string> | null | undefined,
  wire: string = MANAGED_EVENT_INTEREST_WIRE,
): void {
  const covered = new Set(threadIds ?? [])
  for (const threadId of coverageByWire.get(wire) ?? []) {
    if (!covered.has(threadId)) markRuntimeHistoryCoverageLost(threadId)
  }
  if (threadIds) coverageByWire.set(wire, covered)
  else coverageByWire.delete(wire)
}

export function isRendererRuntimeInterestWireCovered(threadId: string): boolean {
  return [...coverageByWire.values()].some((covered) => covered.has(threadId))
}

/** Whether the window's own back end serves the thread, rather than a paired host. */
export function isManagedHostEventInterest(threadId: string): boolean {
  return !isRemoteEntityId(threadId, 'thread')
}

function release(kind: EventInterestKind, threadId: string): void {
  const counts = retained[kind]
  const count = counts.get(threadId)
  if (!count) return
  // Setting an existing key keeps its position, so releasing a thread doesn't make it more recent.
  counts.set(threadId, count - 1)
  if (count > 1) return
  const timer = setTimeout(() => {
    pendingReleases[kind].delete(threadId)
    if (counts.get(threadId) === 0 && counts.delete(threadId)) notify('macrotask')
  }, RELEASE_DELAY_MS)
  pendingReleases[kind].set(threadId, timer)
}

/*
 * Listeners receive one list of watched threads at a time. A change made by a listener increases the revision
 * and causes another delivery, so that no listener sees an old list after a newer one.
 */

const listeners = new Set<(snapshot: RendererEventInterestSnapshot) => void>()
let revision = 0
let lastDelivered: RendererEventInterestSnapshot = { terminalThreadIds: [], runtimeThreadIds: [] }
let isDelivering = false
let ready: Promise<void> = Promise.resolve()
let waiters: { revision: number; complete: () => void }[] = []

function notify(when: 'microtask' | 'macrotask' = 'microtask'): void {
  const awaited = ++revision
  ready = new Promise((complete) => waiters.push({ revision: awaited, complete }))
  if (!isDelivering) scheduleDelivery(when)
}

function scheduleDelivery(when: 'microtask' | 'macrotask'): void {
  isDelivering = true
  if (when === 'microtask') queueMicrotask(deliver)
  else setTimeout(deliver, 0)
}

function deliver(): void {
  const delivered = revision
  const snapshot = snapshotRendererEventInterests()
  if (!isSameSnapshot(snapshot, lastDelivered)) {
    lastDelivered = snapshot
    for (const listener of new Set(listeners)) {
      try {
        listener(snapshot)
      } catch (error) {
        captureRendererException(error, { featureArea: 'live-event-routing' })
      }
    }
  }
  const done = waiters.filter((waiter) => waiter.revision <= delivered)
  waiters = waiters.filter((waiter) => waiter.revision > delivered)
  for (const waiter of done) waiter.complete()
  isDelivering = false
  if (revision > delivered) scheduleDelivery('microtask')
}

function isSameSnapshot(a: RendererEventInterestSnapshot, b: RendererEventInterestSnapshot): boolean {
  return (
    isSameList(a.terminalThreadIds, b.terminalThreadIds) && isSameList(a.runtimeThreadIds, b.runtimeThreadIds)
  )
}

function lastKey(map: ReadonlyMap<string, unknown>): string | undefined {
  let last: string | undefined
  for (const key of map.keys()) last = key
  return last
}
