import type { ClientEngineRequest } from './engineProtocol.ts'

export interface EngineWorkerPort {
  postMessage(request: ClientEngineRequest): void
  terminate(): void
}

export type StartEngineWorker = (on: {
  message: (answer: unknown) => void
  failure: () => void
}) => EngineWorkerPort

/** Starts the worker of the client engine. Undefined if the platform has no workers, as in Node. */
export const startEngineWorker: StartEngineWorker | undefined =
  typeof Worker === 'undefined'
    ? undefined
    : (on) => {
        const worker = new Worker(new URL('./clientEngineWorker.ts', import.meta.url), { type: 'module' })
        worker.onmessage = ({ data }) => on.message(data)
        worker.onerror = on.failure
        worker.onmessageerror = on.failure
        return worker
      }
