import type { DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'
import { clientEngine } from '../../engine/clientEngine.ts'
import type { ClientEngineLane } from '../../engine/clientEngineHost.ts'
import { FrameDecodeQueue } from '../../engine/frameDecodeQueue.ts'
import { openDirectSocket, type SocketHandle } from '../../sockets/directSocket.ts'
import { FrameBacklog } from './FrameBacklog.ts'
import { LoopbackSocketWorkerHost } from './LoopbackSocketWorkerHost.ts'
import { createLostEventMarker } from './markLostEvents.ts'

export interface FrameSourceOptions {
  /**
   * Creates the socket. If this function or `frameDecodePort` is given, the socket runs on the main thread
   * instead of in a worker.
   */
  socketFactory?: (url: string) => SocketHandle
  frameDecodePort?: Pick<ClientEngineLane, 'decodeDesktopFrame' | 'renew' | 'dispose'>
}

interface FrameReceiver {
  /** Called when messages have arrived, whatever their content. */
  onActivity: () => void
  onFrame: (frame: DesktopFrame) => void
  /** Called when frames were lost, because decoding them failed or the page couldn't keep up with them. */
  onLost: () => void
}

let laneCount = 0

/**
 * Opens one socket at a time and decodes its frames off the main thread. If possible, the socket itself runs
 * in a worker, too.
 */
export class LoopbackFrameReader {
  readonly #receiver: FrameReceiver
  readonly #openSocket: (url: string) => SocketHandle
  readonly #workerHost: LoopbackSocketWorkerHost | undefined
  readonly #backlog: FrameBacklog
  readonly #queue: FrameDecodeQueue<DesktopFrame>
  #markLostEvents = createLostEventMarker()

  constructor({ socketFactory, frameDecodePort }: FrameSourceOptions, receiver: FrameReceiver) {
    const lane = frameDecodePort ?? clientEngine.createLane({ key: `managed-loopback:${++laneCount}` })
    this.#receiver = receiver
    this.#openSocket = socketFactory ?? openDirectSocket
    this.#workerHost = socketFactory || frameDecodePort ? undefined : new LoopbackSocketWorkerHost()
    this.#backlog = new FrameBacklog(receiver.onFrame)
    this.#queue = new FrameDecodeQueue<DesktopFrame>({
      decode: {
        async decodeFrame(text) {
          const result = await lane.decodeDesktopFrame(text)
          return result.ok ? result.frame : undefined
        },
        renew: () => lane.renew(),
        dispose: () => lane.dispose(),
      },
      onFrame: (frame) => this.#markLostEvents(frame).forEach((each) => receiver.onFrame(each)),
      onUnavailable: receiver.onLost,
    })
  }

  /** Opens a socket. The caller has to set its `onopen` and `onclose`. */
  open(url: string): SocketHandle {
    const { onActivity, onLost } = this.#receiver
    this.clear()
    const held = this.#workerHost?.open(url, {
      onDecodedBatch: (frames, acknowledge) => {
        onActivity()
        this.#backlog.add(frames, acknowledge)
      },
      onOverflow: onLost,
    })
    if (held) return held
    const socket = this.#openSocket(url)
    socket.onmessage = ({ data }) => {
      onActivity()
      this.#queue.push(String(data))
    }
    return socket
  }

  /** Drops the undelivered frames of the last socket. */
  clear(): void {
    this.#backlog.clear()
    this.#queue.reset()
    this.#markLostEvents = createLostEventMarker()
  }

  dispose(): void {
    this.#backlog.clear()
    this.#workerHost?.dispose()
    this.#queue.dispose()
  }
}
