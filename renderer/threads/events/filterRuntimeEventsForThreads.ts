import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { markOmittedRuntimeThreads, omittedRuntimeThreadsOf } from '../../runtime/omittedRuntimeThreads.ts'
import { parseRuntimeEventMessage } from './parseRuntimeEventMessage.ts'

const threadEvents: ReadonlySet<unknown> = new Set([
  'thread-state',
  'thread-reset',
  'thread-exited',
  'thread-pending-steer',
  'thread-follow-up-queue',
  'thread-output',
  'thread-osc-notification',
  'thread-osc-shell',
  'thread-voice',
])
const notices: ReadonlySet<unknown> = new Set([
  'remote-git-summaries',
  'remote-git-state',
  'remote-forge-activity',
  'remote-user-notification',
])

/**
 * Returns the part of a paired host's message that this window needs: events of these threads, and notices.
 */
export function filterRuntimeEventsForThreads(
  message: unknown,
  threadIds: ReadonlySet<string>,
): Record<string, unknown> | null {
  if (!isRecord(message)) return null
  if (notices.has(message.type)) return message
  if (threadEvents.has(message.type)) {
    return typeof message.threadId === 'string' && threadIds.has(message.threadId) ? message : null
  }
  const batches = parseRuntimeEventMessage(message).filter(({ threadId }) => threadIds.has(threadId))
  const omitted = omittedRuntimeThreadsOf(message)
  // Keep a message without events if the host has omitted some from it, because later reads of the history
  // must include those.
  if (batches.length === 0 && !omitted?.length) return null
  return markOmittedRuntimeThreads({ type: 'thread-runtime-events-multi', batches }, omitted)
}
