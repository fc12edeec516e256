import { whenIdle } from '../../frame/util/whenIdle.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { UsageEvent } from '../../contracts/records/usage/profile.ts'
import { callHost } from '../../runtime/bridge.ts'

const MAX_BATCH = 1000
const FLUSH_WITHIN_MS = 2000

let queue: UsageEvent[] = []
let cancelFlush: (() => void) | undefined

/** Counts an action in which the user relied on an agent's work. */
export function recordAiUsageEvent(
  action: 'commit' | 'pr' | 'conflict',
  provider: string,
  model: string,
): void {
  queueUsageEvent({ ts: Date.now(), kind: `ai_${action}`, provider, model, value: 1 })
}

function queueUsageEvent(event: UsageEvent): void {
  if (queue.push(event) >= MAX_BATCH) flushUsageEvents()
  else cancelFlush ??= whenIdle(flushUsageEvents, FLUSH_WITHIN_MS)
}

function flushUsageEvents(): void {
  cancelFlush?.()
  cancelFlush = undefined
  if (queue.length === 0) return
  const events = queue
  queue = []
  // These statistics are only informative, so a failure is neither reported nor retried.
  ignoreFailure(callHost('appendUsageEvents', { events }))
}

if (typeof document !== 'undefined') {
  addEventListener('pagehide', flushUsageEvents)
  document.addEventListener('visibilitychange', () => document.hidden && flushUsageEvents())
}
