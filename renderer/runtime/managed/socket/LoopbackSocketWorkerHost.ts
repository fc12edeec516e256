import type { DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'
import type { SocketHandle } from '../../sockets/directSocket.ts'
import {
  LOOPBACK_WORKER_VERSION,
  type LoopbackWorkerMessage,
  type LoopbackWorkerReport,
  type LoopbackWorkerRequest,
} from './workerProtocol.ts'

export interface WorkerSocketCallbacks {
  /** Call `acknowledge` when all frames are processed: the worker limits how many are pending on the page. */
  onDecodedBatch: (frames: DesktopFrame[], acknowledge: () => void) => void
  onOverflow: () => void
}

/**
 * The page's side of a socket that runs in a worker. It delivers frames to `onDecodedBatch`, never to the
 * handle's `onmessage`.
 */
export class LoopbackSocketWorkerHost {
  #worker: Worker | undefined
  #active: (WorkerSocketCallbacks & { socketId: number; handle: SocketHandle }) | undefined
  #nextSocketId = 1
  #isRetired = false

  /**
   * Whether the socket can run in a worker. False if a script has replaced the browser's own `Worker`,
   * because the replacement may not support sockets.
   */
  canUseWorkerSocket(): boolean {
    if (this.#isRetired || typeof Worker === 'undefined' || typeof WebSocket === 'undefined') return false
    return Function.prototype.toString.call(Worker).includes('[native code]')
  }

  /** Opens a socket in the worker. Returns undefined if it has to be opened on the main thread instead. */
  open(url: string, callbacks: WorkerSocketCallbacks): SocketHandle | undefined {
    if (!this.canUseWorkerSocket() || !this.#startWorker()) return undefined
    const socketId = this.#nextSocketId++
    const handle: SocketHandle = {
      onopen: null,
      onmessage: null,
      onclose: null,
      send: (data) => {
        if (this.#active?.socketId === socketId) this.#post(socketId, { type: 'send', data })
      },
      close: () => {
        if (this.#active?.socketId === socketId) this.#active = undefined
        this.#post(socketId, { type: 'close' })
      },
    }
    this.#active = { ...callbacks, socketId, handle }
    this.#post(socketId, { type: 'connect', url })
    return handle
  }

  dispose(): void {
    this.#active = undefined
    if (this.#worker) this.#worker.onmessage = this.#worker.onerror = null
    this.#worker?.terminate()
    this.#worker = undefined
  }

  #startWorker(): boolean {
    if (this.#worker) return true
    try {
      this.#worker = new Worker(new URL('./desktopLoopbackSocketWorker.ts', import.meta.url), {
        type: 'module',
      })
    } catch {
      this.#isRetired = true
      return false
    }
    this.#worker.onmessage = ({ data }) => this.#take(data as LoopbackWorkerMessage<LoopbackWorkerReport>)
    this.#worker.onerror = (event) => {
      // Keep the browser from reporting this as an uncaught error of the window, because it is handled here.
      event.preventDefault()
      const handle = this.#active?.handle
      this.#isRetired = true
      this.dispose()
      handle?.onclose?.({ code: 1006, reason: 'Loopback socket worker failed' })
    }
    return true
  }

  #take(report: LoopbackWorkerMessage<LoopbackWorkerReport>): void {
    if (report.v !== LOOPBACK_WORKER_VERSION) return
    const active = this.#active?.socketId === report.socketId ? this.#active : undefined
    if (report.type === 'frames') {
      const acknowledge = this.#acknowledgerOf(report.socketId, report.batchId)
      return active ? active.onDecodedBatch(report.frames, acknowledge) : acknowledge()
    }
    if (!active) return
    if (report.type === 'open') return active.handle.onopen?.()
    this.#active = undefined
    if (report.type === 'overflow') active.onOverflow()
    else active.handle.onclose?.({ code: report.code, reason: report.reason })
  }

  #acknowledgerOf(socketId: number, batchId: number): () => void {
    let waitingWorker = this.#worker
    return () => {
      if (waitingWorker && waitingWorker === this.#worker) this.#post(socketId, { type: 'ack', batchId })
      waitingWorker = undefined
    }
  }

  #post(socketId: number, request: LoopbackWorkerRequest): void {
    this.#worker?.postMessage({ v: LOOPBACK_WORKER_VERSION, socketId, ...request })
  }
}
