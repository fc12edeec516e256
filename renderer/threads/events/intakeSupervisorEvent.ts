/*
 * Sorts one host message into the path that fits it. Valid runtime events are queued in the
 * pipeline as batches, and the message is then finished. Anything else is offered to the voice
 * listeners, then tried as a notice for the caller's callbacks, and last as a host event that the
 * pipeline dispatches. A message that matches none of these is dropped without an error.
 */
import type * as z from 'zod'
import {
  hostEventSchema,
  PairedHostNoticeSchema,
  type RemoteForgeActivityNoticeSchema,
} from '../../contracts/records/hosts/hostEvent.ts'
import { offerVoiceEvent } from './voiceEvents.ts'
import type { GitSummary } from '../../contracts/records/git/gitStatus.ts'
import { markRuntimeHistoryCoverageLost } from '../../runtime/history/historyScans.ts'
import { omittedRuntimeThreadsOf } from '../../runtime/omittedRuntimeThreads.ts'
import { ports } from '../ports.ts'
import { parseRuntimeEventMessage } from './parseRuntimeEventMessage.ts'
import type { HostEventSideEffects } from './pipelineOptions.ts'
import { getRuntimeEventPipeline } from './getRuntimeEventPipeline.ts'

export type IntakeOptions = HostEventSideEffects & {
  deliverRuntimeEventsImmediately?: boolean
  /** Sequence number of the message on its event socket. */
  runtimeSequence?: number
  onGitSummaries?: (summaries: Record<string, GitSummary>) => void
  /** Called when the Git state of a repository has changed, with the patch exactly as the host sent it. */
  onGitState?: (patch: unknown) => void
  onForgeActivity?: (notice: z.infer<typeof RemoteForgeActivityNoticeSchema>) => void
}

/** Handles one event message of any host, with the host's ids already mapped to this client's. */
export function intakeSupervisorEvent(message: unknown, options: IntakeOptions = {}): void {
  const { deliverRuntimeEventsImmediately, runtimeSequence, onThreadState, onThreadReset, onThreadExited } =
    options
  const omittedRuntimeThreadIds = omittedRuntimeThreadsOf(message)
  // Events of these threads are missing from the message, so their coverage is marked as lost
  // before the pipeline hears of the gap.
  omittedRuntimeThreadIds?.forEach(markRuntimeHistoryCoverageLost)

  const pipeline = getRuntimeEventPipeline()
  const batches = parseRuntimeEventMessage(message)
  // A message may consist of omissions alone. It must still be queued, with an empty list of
  // batches, or the pipeline wouldn't learn which threads have a gap.
  if (batches.length > 0 || omittedRuntimeThreadIds?.length) {
    pipeline.enqueueRuntimeBatches(batches, {
      omittedRuntimeThreadIds,
      deliverRuntimeEventsImmediately,
      ...(runtimeSequence !== undefined && {
        rendererSequence: runtimeSequence,
        sequenceSpace: 'loopback',
      }),
    })
    if (!deliverRuntimeEventsImmediately) pipeline.installScheduling()
  }
  // Batches are empty if every event failed validation, as with `events: [{}]`. Such a message
  // goes on to the schemas below.
  if (batches.length > 0) return

  // Comes before the dispatch, so voice listeners hear of an exited thread before the pipeline
  // handles the exit.
  offerVoiceEvent(message)
  const notice = PairedHostNoticeSchema.safeParse(message)
  if (notice.success) return takeNotice(notice.data, options)
  const event = hostEventSchema.safeParse(message)
  if (!event.success) return
  // Leaves out handlers that aren't set, instead of passing keys with the value undefined.
  const sideEffects = {
    ...(onThreadState && { onThreadState }),
    ...(onThreadReset && { onThreadReset }),
    ...(onThreadExited && { onThreadExited }),
  }
  pipeline.dispatch(event.data, runtimeSequence, { sequenceSpace: 'loopback', sideEffects })
}

/**
 * Without a matching callback in `options` a notice has no effect. User notifications are the
 * exception, because they go to the ports.
 */
function takeNotice(notice: z.infer<typeof PairedHostNoticeSchema>, options: IntakeOptions): void {
  switch (notice.type) {
    case 'remote-git-summaries':
      return options.onGitSummaries?.(notice.summaries)
    case 'remote-git-state':
      return options.onGitState?.(notice.patch)
    case 'remote-forge-activity':
      return options.onForgeActivity?.(notice)
    case 'remote-user-notification': {
      const { type: _type, ...notification } = notice
      return ports.showRemoteUserNotification(notification)
    }
  }
}
