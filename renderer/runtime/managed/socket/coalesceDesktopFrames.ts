import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'

type EventFrame = Extract<DesktopFrame, { kind: 'event' }>
type FrameEvent = EventFrame['event']

/** Drops events without content, and events that a later one in the same batch replaces. */
export function coalesceDesktopFrames(frames: readonly DesktopFrame[]): DesktopFrame[] {
  const kept: DesktopFrame[] = []
  const latestByKey = new Map<string, DesktopFrame>()
  for (const frame of frames) {
    if (frame.kind !== 'event') {
      if (frame.kind !== 'invalid') kept.push(frame)
      continue
    }
    if (isEmptyRuntimeFrame(frame)) continue
    const key = desktopFrameCoalescingKey(frame.event)
    if (key !== undefined) {
      const earlier = latestByKey.get(key)
      if (earlier) kept.splice(kept.lastIndexOf(earlier), 1)
      latestByKey.set(key, frame)
    }
    const last = kept.at(-1)
    if (last?.kind === 'event' && isSameThreadState(last.event, frame.event)) {
      kept[kept.length - 1] = { ...frame, event: { ...last.event, ...frame.event } }
    } else kept.push(frame)
  }
  return kept
}

/**
 * Returns the key under which a later event replaces an earlier one. Such events always contain the complete
 * state.
 */
export function desktopFrameCoalescingKey({ type, snapshot, status }: FrameEvent): string | undefined {
  switch (type) {
    case 'provider-usage':
      return isRecord(snapshot) ? `provider-usage:${String(snapshot.providerId)}` : undefined
    case 'agent-status-updated':
      return isRecord(status) ? ['agent-status', status.kind, status.envDistro].join(':') : undefined
    case 'provider-usage-all':
    case 'windows-agent-statuses':
    case 'wsl-agent-statuses':
      return type
    default:
      return undefined
  }
}

function isEmptyRuntimeFrame({ event, omittedRuntimeThreadIds }: EventFrame): boolean {
  if (omittedRuntimeThreadIds?.length) return false
  if (event.type === 'thread-runtime-events') return hasNoEvents(event)
  if (event.type !== 'thread-runtime-events-multi') return false
  return Array.isArray(event.batches) && event.batches.every(hasNoEvents)
}

const hasNoEvents = (batch: unknown) =>
  isRecord(batch) && Array.isArray(batch.events) && batch.events.length === 0

/**
 * Whether a later update of a thread's state can be merged into an earlier one with the same status. It can't
 * if the earlier one reports an interruption, an error or a stop, or if either of them closes the turn.
 */
function isSameThreadState(earlier: FrameEvent, later: FrameEvent): boolean {
  return (
    earlier.type === 'thread-state' &&
    (['type', 'threadId', 'status', 'attention'] as const).every((name) => earlier[name] === later[name]) &&
    !later.forceCloseActiveTurn &&
    !earlier.forceCloseActiveTurn &&
    !earlier.interruptedTurn &&
    !earlier.errorMessage &&
    !earlier.turnStopRequested
  )
}
