/*
 * Turns changes in the app store into analytics events while the user's consent lasts. Each change
 * of the shared settings is checked and may start or stop a run. A run owns one view tracker and
 * the subscriptions that feed it, and it also compares old and new threads to find finished turns.
 * `trackAppStarted` is separate from the runs.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isActiveThreadStatus } from '../../contracts/records/threads/threadStatus.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { countBucket, durationBucket } from '../../frame/telemetry/analyticsValues.ts'
import { isProductAnalyticsAllowed } from '../../frame/telemetry/consent.ts'
import { createViewTracker, type ViewDefinition } from '../../frame/telemetry/createViewTracker.ts'
import {
  captureAnalyticsEvent,
  clearProductAnalyticsBuffer,
  configureProductAnalytics,
  flushProductAnalytics,
} from '../../frame/telemetry/productAnalytics.ts'
import type { AppState } from '../../state/app/types.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadAnalyticsProperties } from '../../threads/actions/analytics/threadAnalytics.ts'
import { captureProductEvent } from '../../threads/actions/analytics/trackThreadEvents.ts'
import { subscribeLaneVisibility } from './laneVisibility.ts'
import { sendCountsWhenLeft } from './sendCountsWhenLeft.ts'

const FLUSH_INTERVAL_MS = 10_000

/** Counts usage in this window for as long as the user allows it. Returns a function that stops this. */
export function startProductAnalytics(): () => void {
  let stopRun: (() => void) | undefined
  let timer: ReturnType<typeof setInterval> | undefined
  function stop() {
    // Drop the events from before the user withdrew consent, because they must never be sent.
    clearProductAnalyticsBuffer()
    stopRun?.()
    stopRun = undefined
    clearInterval(timer)
  }
  function evaluate() {
    if (!isProductAnalyticsAllowed()) return stop()
    // Any change of the settings leads here, so a run in progress must be left alone. `stopRun`
    // doubles as the sign that there is one.
    if (stopRun || !configureProductAnalytics()) return
    stopRun = beginTrackingRun()
    timer = setInterval(() => void flushProductAnalytics(), FLUSH_INTERVAL_MS)
  }
  // The subscription reports only later changes, so the current settings are checked once by hand.
  evaluate()
  const unsubscribe = useSharedSettingsStore.subscribe(evaluate)
  return () => {
    unsubscribe()
    stop()
  }
}

/**
 * Reports that the app has started, with the rough numbers of projects and threads. Call this once, after
 * these are loaded.
 */
export function trackAppStarted(): void {
  const { projects, threads } = useAppStore.getState()
  // Threads without a worktree add nothing, and a shared worktree counts once: the paths "a", "a"
  // and undefined give 1.
  const worktrees = new Set(threads.flatMap(({ worktreePath }) => worktreePath ?? []))
  captureAnalyticsEvent('app.started', {
    project_count_bucket: countBucket(projects.length),
    thread_count_bucket: countBucket(threads.length),
    worktree_count_bucket: countBucket(worktrees.size),
  })
}

function beginTrackingRun(): () => void {
  const tracker = createViewTracker({ capture: captureAnalyticsEvent })
  // Set before the lane subscription, which reports the visibility immediately.
  tracker.setView(appViewDefinition(useAppStore.getState().view))
  const stopLane = subscribeLaneVisibility('app', tracker.setVisible)
  const stopStore = useAppStore.subscribe((state, before) => {
    if (state.view !== before.view) tracker.setView(appViewDefinition(state.view))
    if (state.threads !== before.threads) trackFinishedTurns(before.threads, state.threads)
  })
  const stopSending = sendCountsWhenLeft(tracker.finish)
  return () => {
    tracker.finish()
    stopLane()
    stopStore()
    stopSending()
  }
}

function appViewDefinition(view: AppState['view']): ViewDefinition {
  return {
    key: `app:${view.kind}:${viewKey(view)}`,
    seenEvent: 'app.view_seen',
    durationEvent: 'app.view_duration',
    properties: { view_kind: view.kind, pane_count: view.kind === 'thread' ? view.panes.length : 0 },
  }
}

function viewKey(view: AppState['view']): string {
  switch (view.kind) {
    case 'thread':
      // Sorted so that rearranging panes doesn't count as a new view: "b", "a" and "a", "b" both
      // give "a,b". `toSorted` copies, which leaves the store's array untouched.
      return view.panes.toSorted().join(',')
    case 'draft':
      return view.projectId
    case 'experiment':
      return `${view.projectId}:${view.experimentId}`
    default:
      return view.kind
  }
}

function trackFinishedTurns(before: readonly Thread[], threads: readonly Thread[]): void {
  const old = new Map(before.map((thread) => [thread.id, thread]))
  for (const thread of threads) {
    const known = old.get(thread.id)
    // Threads that have just appeared have no earlier status to compare, and an identical object
    // can't have changed.
    if (!known || known === thread) continue
    if (isActiveThreadStatus(known.status) && !isActiveThreadStatus(thread.status)) {
      // The start time comes from the earlier record, in which the turn was still active.
      trackFinishedTurn(thread, known.activeTurnStartedAt)
    }
  }
}

function trackFinishedTurn(thread: Thread, startedAt: string | undefined): void {
  const { attention, status } = thread
  // A missing or unreadable start gives NaN, which is reported below as a duration of 0. The
  // statuses `idle` and `finished` become the outcome `completed`, and others, such as `error`,
  // are passed on as they are.
  const startMs = Date.parse(startedAt ?? '')
  captureProductEvent('thread.turn_completed', () => ({
    ...threadAnalyticsProperties(thread),
    attention,
    duration_bucket: durationBucket(Number.isNaN(startMs) ? 0 : Date.now() - startMs),
    outcome: status === 'idle' || status === 'finished' ? 'completed' : status,
    status,
  }))
}
