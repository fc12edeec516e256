import type { DesktopFrame } from '../../../contracts/wire/desktopFrames.ts'

export const LOOPBACK_WORKER_VERSION = 1

export type LoopbackWorkerRequest =
  | { type: 'connect'; url: string }
  | { type: 'send'; data: string }
  | { type: 'close' }
  /** The page has processed this batch of frames from the socket. */
  | { type: 'ack'; batchId: number }

export type LoopbackWorkerReport =
  | { type: 'open' }
  | { type: 'frames'; batchId: number; frames: DesktopFrame[] }
  /** The worker closed the socket because the page fell too far behind. */
  | { type: 'overflow' }
  | { type: 'close'; code: number; reason: string }

export type LoopbackWorkerMessage<Body> = Body & { v: number; socketId: number }
