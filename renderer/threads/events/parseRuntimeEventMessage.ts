import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { HostEvent } from '../../contracts/records/hosts/hostEvent.ts'
import {
  RuntimeEventSchema,
  type RuntimeEvent,
  type RuntimeEventBatch,
} from '../../contracts/records/threads/runtimeEvent.ts'

/* Hosts send the events of threads in three formats. All of them are converted to one batch per thread. */

/** Validates each event separately, so that one unknown event doesn't discard the others. */
export function parseRuntimeEventMessage(message: unknown): RuntimeEventBatch[] {
  if (!isRecord(message)) return []
  switch (message.type) {
    case 'thread-runtime-event':
      return parseBatch({ threadId: message.threadId, events: [message.event] })
    case 'thread-runtime-events':
      return parseBatch(message)
    case 'thread-runtime-events-multi':
      return Array.isArray(message.batches) ? message.batches.flatMap(parseBatch) : []
    default:
      return []
  }
}

/** Like `parseRuntimeEventMessage`, but for events that were already validated. */
export function supervisorEventToBatches(event: HostEvent): RuntimeEventBatch[] {
  switch (event.type) {
    case 'thread-runtime-event':
      return [{ threadId: event.threadId, events: [event.event] }]
    case 'thread-runtime-events':
      return event.events.length > 0 ? [{ threadId: event.threadId, events: event.events }] : []
    case 'thread-runtime-events-multi':
      return event.batches.filter(({ events }) => events.length > 0)
    default:
      return []
  }
}

function parseBatch(batch: unknown): RuntimeEventBatch[] {
  if (!isRecord(batch) || typeof batch.threadId !== 'string' || !Array.isArray(batch.events)) return []
  const events: RuntimeEvent[] = []
  for (const event of batch.events) {
    const parsed = RuntimeEventSchema.safeParse(event)
    if (parsed.success) events.push(parsed.data)
  }
  return events.length > 0 ? [{ threadId: batch.threadId, events }] : []
}
