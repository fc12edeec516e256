import { expect, it, onTestFinished, vi } from 'vitest'
import { openStore } from '../store/openStore.ts'
import { createCommandReceipts } from './commandReceipts.ts'

it('forgets the receipt of a command after a month, without a restart', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const receipts = createCommandReceipts(openStore(':memory:'))
  await receipts.run('command', () => 'first')
  vi.setSystemTime(Date.now() + 29 * 86_400_000)
  expect(await receipts.run('command', () => 'second')).toBe('first')
  vi.setSystemTime(Date.now() + 2 * 86_400_000)
  expect(await receipts.run('command', () => 'third')).toBe('third')
})
