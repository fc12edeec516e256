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
  // This lets only promises settle. The database answers later.
  await openClientDraftDatabase()
  return { reading }
}

it('hears what the database answered while the page was frozen', async () => {
  const { reading } = await readSubmissions()
  // After a freeze, each overdue timer runs once, and before the database's answer.
  vi.advanceTimersToNextTimer()
  expect(await reading).toEqual([])
})

it('gives up a database that is silent while the page runs', async () => {
  const { reading } = await readSubmissions()
  vi.advanceTimersByTime(10_000)
  await expect(reading).rejects.toThrow('timed out')
})
