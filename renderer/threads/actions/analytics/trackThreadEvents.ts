import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { captureRendererException } from '../../../frame/telemetry/crashReporting.ts'
import { captureAnalyticsEvent } from '../../../frame/telemetry/productAnalytics.ts'
import { promptAnalyticsProperties, type PromptSource } from './promptAnalytics.ts'
import { threadAnalyticsProperties } from './threadAnalytics.ts'
import type { AnalyticsProperties } from './threadConfigAnalytics.ts'

export function trackThreadStarted(thread: Thread): void {
  captureProductEvent('thread.started', () => ({
    ...threadAnalyticsProperties(thread),
    launch_kind: thread.sessionRef ? 'resumed' : 'new',
  }))
}

export function trackThreadInputSubmitted(
  thread: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
  source: PromptSource = 'follow_up',
): void {
  captureProductEvent('thread.input_submitted', () => ({
    ...threadAnalyticsProperties(thread, segments, { resolveCapabilities: source !== 'remote' }),
    ...promptAnalyticsProperties(prompt, segments, source),
    source,
  }))
}

export function trackThreadRequestResolved(
  thread: Thread | undefined,
  { outcome, requestType }: { outcome: string; requestType: string },
): void {
  captureProductEvent('thread.request_resolved', () => ({
    ...(thread && threadAnalyticsProperties(thread)),
    outcome,
    request_type: requestType,
  }))
}

/**
 * Reports that the user has gone back to a checkpoint of the files. Never throws, because the files were
 * already reverted, and this must not look like a failure.
 */
export function trackCheckpointReverted(
  thread: Thread | undefined,
  outcome: 'complete' | 'local_only',
): void {
  captureProductEvent('thread.checkpoint_reverted', () => ({
    ...(thread && threadAnalyticsProperties(thread)),
    outcome,
  }))
}

export function captureProductEvent(event: string, properties: () => AnalyticsProperties): void {
  try {
    captureAnalyticsEvent(event, properties())
  } catch (error) {
    captureRendererException(error, { featureArea: 'analytics' })
  }
}
