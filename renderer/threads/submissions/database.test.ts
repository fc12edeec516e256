import 'fake-indexeddb/auto'
import { afterEach, expect, it, vi } from 'vitest'
import { onResult, openClientDraftDatabase, runClientDraftTransaction } from './database.ts'

afterEach(() => void vi.useRealTimers())

async function readSubmissions() {
  await openClientDraftDatabase()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  const reading = runClientDraftTransaction<unknown[]>(['submissions'], 'readonly', (transaction, answer) =>
    onResult(transaction.objectStore('submissions').getAll(), answer),
  )
  // Nothing but promises goes on until then: the database answers later.
  await openClientDraftDatabase()
  return { reading }
}

it('hears what the database answered while the page was frozen', async () => {
  const { reading } = await readSubmissions()
  // Of the timers that came due meanwhile, each runs once, and before the answer.
  vi.advanceTimersToNextTimer()
  expect(await reading).toEqual([])
})

it('gives up a database that is silent while the page runs', async () => {
  const { reading } = await readSubmissions()
  vi.advanceTimersByTime(10_000)
  await expect(reading).rejects.toThrow('timed out')
})
