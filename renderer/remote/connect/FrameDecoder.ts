import { parseHostSocketFrame, type HostSocketFrame } from '../../contracts/wire/frames.ts'
import { clientEngine } from '../../runtime/engine/clientEngine.ts'
import type { ClientEngineLane } from '../../runtime/engine/clientEngineHost.ts'
import { doEngineWork } from '../../runtime/engine/doEngineWork.ts'
import type { EngineResult } from '../../runtime/engine/engineProtocol.ts'
import { FrameDecodeQueue } from '../../runtime/engine/frameDecodeQueue.ts'

/** To post a text this short to a worker, and to take what comes back, is more work than to read it. */
const SHORT_TEXT_CHARS = 4096

/** Turns the texts of one host's sockets into frames, in order; long ones off the main thread where the browser can. */
export class FrameDecoder {
  readonly #lane: ClientEngineLane
  readonly #onLost: () => void
  #onFrame: (frame: HostSocketFrame) => void = () => undefined
  #queue: FrameDecodeQueue<HostSocketFrame> | undefined

  /** `onLost`: more came than could be decoded, and some of it is gone. */
  constructor(connectionKey: string, onLost: () => void) {
    this.#lane = clientEngine.createLane({ key: `event-socket:${connectionKey}` })
    this.#lane.addOverflowListener(onLost)
    this.#onLost = onLost
  }

  /** For a new socket. */
  start(onFrame: (frame: HostSocketFrame) => void): void {
    this.stop()
    this.#lane.renew()
    this.#onFrame = onFrame
    if (!clientEngine.isWorkerSupported) return
    this.#queue = new FrameDecodeQueue({
      decode: {
        decodeFrame: async (text) => {
          const isShort = text.length <= SHORT_TEXT_CHARS
          const result = isShort ? readFrame(text) : await this.#lane.decodeRemote(text)
          return result.ok ? result.message : undefined
        },
        renew: () => this.#lane.renew(),
        // The lane serves the next socket too.
        dispose: () => undefined,
      },
      onFrame,
      onUnavailable: this.#onLost,
    })
  }

  push(text: string): void {
    if (this.#queue) return this.#queue.push(text)
    const frame = parseHostSocketFrame(text)
    if (frame) this.#onFrame(frame)
  }

  stop(): void {
    this.#queue?.dispose()
    this.#queue = undefined
    this.#onFrame = () => undefined
  }

  dispose(): void {
    this.stop()
    this.#lane.dispose()
  }
}

const readFrame = (raw: string) =>
  doEngineWork({ type: 'decode-remote', raw }) as EngineResult<'decode-remote'>
