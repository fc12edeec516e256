import { ClientEngineSession } from './clientEngineSession.ts'
import type { StartEngineWorker } from './startEngineWorker.ts'

export interface FakeEngineWorker {
  isTerminated: boolean
  /** Answers that were not yet delivered to the page. */
  readonly held: unknown[]
  deliver(): Promise<void>
  say(answer: unknown): void
  fail(): void
}

/** Creates workers for tests. They do the real work, but only deliver their answers on request. */
export function fakeEngineWorkers() {
  const workers: FakeEngineWorker[] = []
  const start: StartEngineWorker = (on) => {
    const session = new ClientEngineSession()
    const worker: FakeEngineWorker = {
      isTerminated: false,
      held: [],
      async deliver() {
        for (const answer of worker.held.splice(0)) on.message(answer)
        await Promise.resolve()
      },
      say: on.message,
      fail: on.failure,
    }
    workers.push(worker)
    return {
      postMessage(request) {
        const answer = session.answer(structuredClone(request))
        if (answer) worker.held.push(answer)
      },
      terminate() {
        worker.isTerminated = true
      },
    }
  }
  return { workers, start }
}
