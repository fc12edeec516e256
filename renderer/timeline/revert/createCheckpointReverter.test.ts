import { expect, test, vi } from 'vitest'
import { createCheckpointReverter, type CheckpointActions } from './createCheckpointReverter.ts'

const request = { itemId: 'prompt', userItemId: 'prompt' }

test('repeats a call that got no answer under its key, and an answered one under a new key', async () => {
  const revertCheckpoint = vi
    .fn<CheckpointActions['revertCheckpoint']>()
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce({ outcome: 'failed' })
    .mockResolvedValueOnce({ outcome: 'completed' })
  const revert = createCheckpointReverter('thread')
  await expect(revert(request, { revertCheckpoint })).rejects.toThrow('offline')
  await expect(revert(request, { revertCheckpoint })).rejects.toThrow("couldn't be reverted")
  await expect(revert(request, { revertCheckpoint })).resolves.toBe(true)
  const [first, second, third] = revertCheckpoint.mock.calls.map(([{ operationKey }]) => operationKey)
  expect([second === first, third === first]).toEqual([true, false])
})

test('a double press reverts once', async () => {
  const revertCheckpoint = vi
    .fn<CheckpointActions['revertCheckpoint']>()
    .mockResolvedValue({ outcome: 'completed' })
  const revert = createCheckpointReverter('thread')
  const outcomes = await Promise.all([
    revert(request, { revertCheckpoint }),
    revert(request, { revertCheckpoint }),
  ])
  expect(outcomes).toEqual([true, false])
  expect(revertCheckpoint).toHaveBeenCalledOnce()
})
