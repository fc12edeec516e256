import type { DesktopFrame } from '../../contracts/wire/desktopFrames.ts'
import type { HostSocketFrame } from '../../contracts/wire/frames.ts'

/*
 * The messages between the page and the engine worker. The page acknowledges every answer: the worker counts
 * unacknowledged answers, and refuses work when there are too many.
 */

/**
 * The page and its worker can have different versions: when the app is updated, a page that is still open
 * starts its next worker from the new files.
 */
export const ENGINE_PROTOCOL_VERSION = 3

export type EngineWork =
  | { type: 'decode-remote'; raw: string }
  | { type: 'decode-desktop-frame'; raw: string }
  | { type: 'parse-json'; raw: string }
  | { type: 'stringify-json'; value: unknown }
export type EngineWorkType = EngineWork['type']

interface EngineProducts {
  'decode-remote': { message: HostSocketFrame }
  'decode-desktop-frame': { frame: Exclude<DesktopFrame, { kind: 'invalid' }> }
  'parse-json': { value: unknown }
  'stringify-json': { json: string }
}

export type EngineResult<Type extends EngineWorkType = EngineWorkType> = {
  [Each in Type]: ({ ok: true } & EngineProducts[Each]) | { ok: false; error: 'invalid' }
}[Type]

/**
 * The generation increases when the page drops its pending work. Requests and answers of an earlier one are
 * ignored.
 */
interface Addressed {
  v: typeof ENGINE_PROTOCOL_VERSION
  generation: number
}

export type ClientEngineRequest = Addressed &
  (({ id: number } & EngineWork) | { type: 'ack'; id: number } | { type: 'reset' })

export type EngineWorkAnswer = Addressed & { id: number; type: EngineWorkType } & EngineResult
export type EngineOverflowAnswer = Addressed & { type: 'overflow' }

export type ClientEngineAnswer =
  | EngineWorkAnswer
  | EngineOverflowAnswer
  | { v: typeof ENGINE_PROTOCOL_VERSION; type: 'protocol-mismatch'; receivedV: number }
