/*
 * Drives the queue with updates that end only when the test says so, which makes the order of
 * starts and the progress predictable.
 */
import { expect, it, vi } from 'vitest'
import { createAgentUpdateQueue } from './createAgentUpdateQueue.ts'

it('updates three agents at a time, none twice, and continues after a failure', async () => {
  const onError = vi.fn()
  const queue = createAgentUpdateQueue(onError)
  const started: string[] = []
  // Filled when a run starts, so a key without an entry hasn't started yet.
  const ends = new Map<string, (failure?: Error) => void>()
  const request = (key: string) => ({
    key,
    targetVersion: '2',
    run: () =>
      new Promise<void>((resolve, reject) => {
        started.push(key)
        ends.set(key, (failure) => (failure ? reject(failure) : resolve()))
      }),
  })

  void queue.updateKind(request('a'))
  // `a` is already running and is left out, so the total is 4. The three workers take `b`, `c` and
  // `d`, while `e` waits.
  const all = queue.updateAll(['a', 'b', 'c', 'd', 'e'].map(request))
  // Ignored, because single updates aren't accepted while `updateAll` runs.
  void queue.updateKind(request('f'))
  expect(started).toEqual(['a', 'b', 'c', 'd'])
  expect(queue.store.getState()).toMatchObject({
    pendingUpdates: { e: { phase: 'queued' } },
    progress: { completed: 0, total: 4 },
  })

  // The failure frees a worker, which counts `b` and starts `e` without a pause between. Once the
  // poll passes, `e` can therefore be ended, too.
  ends.get('b')!(new Error('No network'))
  await expect.poll(() => queue.store.getState().progress).toEqual({ completed: 1, total: 4 })
  for (const key of 'acde') ends.get(key)!()
  await all
  expect(onError).toHaveBeenCalledOnce()
  expect(queue.store.getState()).toEqual({ pendingUpdates: {}, progress: undefined })
})
