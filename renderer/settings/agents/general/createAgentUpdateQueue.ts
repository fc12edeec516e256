/*
 * Runs agent updates and publishes their phases and the overall progress in a store that
 * components can subscribe to. A single update starts at once, while a batch is worked off by a
 * fixed number of workers that share one list. Both paths go through `run`, which reports a
 * failure to `onError` instead of rejecting.
 */
import { createStore } from 'zustand'

export type UpdatePhase = 'queued' | 'updating' | 'probing'
export type PendingAgentUpdate = { phase: UpdatePhase; targetVersion: string | undefined }

export type AgentUpdateRequest = {
  /** Identifies the host and agent. Two updates with the same key never run at the same time. */
  key: string
  targetVersion: string | undefined
  run: (onProbing: () => void) => Promise<unknown>
}

type QueueState = {
  pendingUpdates: Readonly<Record<string, PendingAgentUpdate | undefined>>
  /** Set only while `updateAll` runs. */
  progress: { completed: number; total: number } | undefined
}

/**
 * Limits the batch only. An update started singly beforehand runs in addition to these.
 */
const AT_ONCE = 3

export function createAgentUpdateQueue(onError: (error: unknown) => void) {
  const store = createStore<QueueState>(() => ({ pendingUpdates: {}, progress: undefined }))
  // An undefined phase leaves the key in the record with the value undefined, which `isFree`
  // treats like a missing key.
  const setPhase = ({ key, targetVersion }: AgentUpdateRequest, phase: UpdatePhase | undefined) =>
    store.setState(({ pendingUpdates }) => ({
      pendingUpdates: { ...pendingUpdates, [key]: phase && { phase, targetVersion } },
    }))
  // While a batch runs, no request is free, not even one for an agent outside the batch.
  const isFree = ({ key }: AgentUpdateRequest) =>
    !store.getState().progress && !store.getState().pendingUpdates[key]

  async function run(request: AgentUpdateRequest): Promise<void> {
    // Runs before the first `await`, so a second call for the same key already finds the entry and
    // is dropped.
    setPhase(request, 'updating')
    await request.run(() => setPhase(request, 'probing')).catch(onError)
    setPhase(request, undefined)
  }

  return {
    store,
    async updateKind(request: AgentUpdateRequest): Promise<void> {
      if (isFree(request)) await run(request)
    },
    /** Updates several agents. A failed update counts as completed and doesn't stop the others. */
    async updateAll(requests: readonly AgentUpdateRequest[]): Promise<void> {
      const waiting = requests.filter(isFree)
      const total = waiting.length
      if (total === 0) return
      let completed = 0
      for (const request of waiting) setPhase(request, 'queued')
      store.setState({ progress: { completed, total } })
      async function work() {
        // `shift` removes the request synchronously, so two workers can't take the same one.
        for (let request = waiting.shift(); request; request = waiting.shift()) {
          await run(request)
          store.setState({ progress: { completed: ++completed, total } })
        }
      }
      // Surplus workers end immediately: with two requests, the third finds the list empty.
      await Promise.all(Array.from({ length: AT_ONCE }, work))
      store.setState({ progress: undefined })
    },
  }
}
