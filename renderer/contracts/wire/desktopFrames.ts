import { AgentVisionFrameSchema, type AgentVisionFrame, type EventSpace } from './frames.ts'

/** A message (frame) of the desktop's own socket. Its `kind` determines which code handles it. */
export type DesktopFrame =
  | {
      kind: 'event'
      event: { type: string; [member: string]: unknown }
      space: EventSpace
      seq?: number
      omittedRuntimeThreadIds?: string[]
    }
  /** The code that handles terminal output validates the frame, so it isn't validated here. */
  | { kind: 'terminal'; frame: { type: string; [member: string]: unknown } }
  | { kind: 'agent-vision'; frame: AgentVisionFrame }
  | { kind: 'pong'; id?: string }
  | { kind: 'ready'; seq?: number; epoch?: string }
  | { kind: 'resync-required' }
  | { kind: 'invalid' }

/**
 * Checks only what is needed to find the code that handles the frame. The desktop's socket carries every
 * event of the machine's own back end, and validating each completely would take longer than handling it.
 */
export function classifyDesktopFrame(frame: unknown): DesktopFrame {
  if (!isTypedRecord(frame)) return { kind: 'invalid' }
  switch (frame.type) {
    case 'agent-vision-frame': {
      const vision = AgentVisionFrameSchema.safeParse(frame)
      return vision.success ? { kind: 'agent-vision', frame: vision.data } : { kind: 'invalid' }
    }
    case 'event':
      return classifyEvent(frame, 'loopback')
    case 'desktop-event':
      return classifyEvent(frame, 'ipc')
    case 'terminal-output':
    case 'terminal-watch-result':
    case 'terminal-watch-baseline-chunk':
      return { kind: 'terminal', frame }
    case 'pong':
      return typeof frame.id === 'string' ? { kind: 'pong', id: frame.id } : { kind: 'pong' }
    case 'ready':
      return {
        kind: 'ready',
        ...(typeof frame.seq === 'number' && { seq: frame.seq }),
        ...(typeof frame.epoch === 'string' && { epoch: frame.epoch }),
      }
    case 'resync-required':
      return { kind: 'resync-required' }
    default:
      return { kind: 'invalid' }
  }
}

/** Like `classifyDesktopFrame`, but for a message that is still JSON text. */
export function classifyDesktopFrameText(message: unknown): DesktopFrame {
  try {
    return classifyDesktopFrame(JSON.parse(String(message)))
  } catch {
    return { kind: 'invalid' }
  }
}

type TypedRecord = { type: string; [member: string]: unknown }

function isTypedRecord(value: unknown): value is TypedRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && 'type' in value
    ? typeof value.type === 'string'
    : false
}

function classifyEvent(frame: TypedRecord, defaultSpace: EventSpace): DesktopFrame {
  const { event, space, seq, omittedRuntimeThreadIds: omitted } = frame
  if (!isTypedRecord(event)) return { kind: 'invalid' }
  if (seq !== undefined && !(Number.isInteger(seq) && (seq as number) > 0)) return { kind: 'invalid' }
  if (space !== undefined && space !== 'ipc' && space !== 'loopback') return { kind: 'invalid' }
  if (omitted !== undefined && !isIdList(omitted)) return { kind: 'invalid' }
  return {
    kind: 'event',
    event,
    space: space ?? defaultSpace,
    ...(seq !== undefined && { seq: seq as number }),
    ...(omitted !== undefined && { omittedRuntimeThreadIds: omitted }),
  }
}

function isIdList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((id) => typeof id === 'string' && id !== '')
}
