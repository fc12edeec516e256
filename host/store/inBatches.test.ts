import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { inBatches } from './inBatches.ts'
import { openStore } from './openStore.ts'

it('lets other tasks run between two batches, and returns the last batch instead of processing it', async () => {
  const store = openStore(':memory:')
  const records = Array.from({ length: 100 }, (_, index) => index)
  const changed: number[] = []
  const seen: number[] = []
  let isOver = false
  const watch = async () => {
    for (; !isOver; await nextTurn()) seen.push(changed.length)
  }
  const watched = watch()
  const last = await inBatches(store, records, (batch) => changed.push(...batch))
  isOver = true
  await watched
  expect(new Set(seen).size).toBeGreaterThan(3)
  expect(last.length).toBeGreaterThan(0)
  expect([...changed, ...last]).toEqual(records)
  store.close()
})
