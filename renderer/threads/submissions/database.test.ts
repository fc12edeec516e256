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
  // Awaiting this lets the promises settle, but the database needs longer to answer. So the read is still in
  // progress when this function returns, as the tests need.
  await openClientDraftDatabase()
  return { reading }
}

it('receives an answer that the database gave while the page was frozen', async () => {
  const { reading } = await readSubmissions()
  // When a frozen page continues, the browser runs each overdue timer once before it delivers the database's
  // answer.
  vi.advanceTimersToNextTimer()
  expect(await reading).toEqual([])
})

it('times out if the database does not answer while the page is running', async () => {
  const { reading } = await readSubmissions()
  vi.advanceTimersByTime(10_000)
  await expect(reading).rejects.toThrow('timed out')
})
