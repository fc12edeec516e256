import type { DesktopFrame } from '../../contracts/wire/desktopFrames.ts'
import type { HostSocketFrame } from '../../contracts/wire/frames.ts'

/*
 * What the page and the engine worker say to each other. The page acknowledges every answer: the worker counts
 * answers that nobody took, and refuses work when there are too many.
 */

/** A page may still run when its files were replaced by newer ones, and then start a worker of another version. */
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

/** Work of an earlier generation is void: the page has given it up. */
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
