import { classifyDesktopFrameText } from '../../contracts/wire/desktopFrames.ts'
import { parseHostSocketFrame } from '../../contracts/wire/frames.ts'
import type { EngineResult, EngineWork } from './engineProtocol.ts'

const invalid = { ok: false, error: 'invalid' } as const

/** Performs a job of the client engine, such as parsing JSON, in the worker or on the page. Never throws. */
export function doEngineWork(work: EngineWork): EngineResult {
  try {
    switch (work.type) {
      case 'decode-remote': {
        const message = parseHostSocketFrame(work.raw)
        return message ? { ok: true, message } : invalid
      }
      case 'decode-desktop-frame': {
        const frame = classifyDesktopFrameText(work.raw)
        return frame.kind === 'invalid' ? invalid : { ok: true, frame }
      }
      case 'parse-json':
        return { ok: true, value: JSON.parse(work.raw) as unknown }
      default: {
        const json = JSON.stringify(work.value) as string | undefined
        return json === undefined ? invalid : { ok: true, json }
      }
    }
  } catch {
    // Invalid input is an expected result that the caller handles.
    return invalid
  }
}
