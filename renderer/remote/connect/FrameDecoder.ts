import { parseHostSocketFrame, type HostSocketFrame } from '../../contracts/wire/frames.ts'
import { clientEngine } from '../../runtime/engine/clientEngine.ts'
import type { ClientEngineLane } from '../../runtime/engine/clientEngineHost.ts'
import { doEngineWork } from '../../runtime/engine/doEngineWork.ts'
import type { EngineResult } from '../../runtime/engine/engineProtocol.ts'
import { FrameDecodeQueue } from '../../runtime/engine/frameDecodeQueue.ts'

/** Parsing a text this short takes less time than posting it to a worker and receiving the result. */
const SHORT_TEXT_CHARS = 4096

/**
 * Decodes the messages of a host's sockets in order. Long ones are decoded in a worker if the browser
 * supports that.
 */
export class FrameDecoder {
  readonly #lane: ClientEngineLane
  readonly #onLost: () => void
  #onFrame: (frame: HostSocketFrame) => void = () => undefined
  #queue: FrameDecodeQueue<HostSocketFrame> | undefined

  /** `onLost` is called when messages were dropped, because they arrived too fast or the worker failed. */
  constructor(connectionKey: string, onLost: () => void) {
    this.#lane = clientEngine.createLane({ key: `event-socket:${connectionKey}` })
    this.#lane.addOverflowListener(onLost)
    this.#onLost = onLost
  }

  /** Starts to decode the messages of a new socket, and drops those of the last one. */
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
        // Keep the connection to the worker, because the next socket uses it as well.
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
