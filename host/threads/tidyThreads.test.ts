import { afterAll, expect, it, vi } from 'vitest'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { hostForFolders } from '../git/testRepository.ts'
import { driveThread, script } from '../testing/driveThread.ts'

// Only what the tidying goes by; requests and agents keep their real timers.
vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'], shouldAdvanceTime: true })
afterAll(() => void vi.useRealTimers())

const { host } = hostForFolders()
const HOUR_MS = 3_600_000

it('ends an idle agent without a trace, and takes its session up with the next message', async () => {
  const idle = await driveThread(host().client, script({ say: 'Done' }))
  const asking = await driveThread(host().client, script({ ask: 'Wait?' }))
  await idle.until('finished')
  await asking.until('needs_approval')
  const { sessionRef, updatedAt } = (await idle.history()).thread
  vi.advanceTimersByTime(2 * HOUR_MS)

  await expect(idle.send('more')).rejects.toMatchObject({ code: 'thread_session_not_live' })
  expect((await idle.history()).thread).toMatchObject({ status: 'finished', updatedAt })
  await idle.restart({ prompt: script({ say: 'Back' }) })
  await expect.poll(async () => (await idle.lines()).at(-1)).toBe('agent: Back')
  expect((await idle.history()).thread.sessionRef?.providerSessionId).toBe(sessionRef?.providerSessionId)
  await asking.answer('allow')
  await asking.until('finished')
})

it('archives threads that have been done for as long as the settings say', async () => {
  const create = () => driveThread(host().client, '', { kind: 'create', title: 'A thread' })
  const [done, starred, open] = await Promise.all([create(), create(), create()])
  for (const thread of [done, starred]) await thread.post('command', { kind: 'set-done', done: true })
  await starred.post('command', { kind: 'set-starred', starred: true })
  const archivedAfter = async (days: number, setting: number) => {
    await host().client.post('/api/settings', { autoArchiveDoneAfterDays: setting })
    vi.advanceTimersByTime(days * 24 * HOUR_MS)
    host().client = await host().pair(['session:read', 'session:operate'])
    const { threads } = await host().client.get<{ threads: Thread[] }>('/api/snapshot')
    expect(threads.map(({ id }) => id)).toContain(open.threadId)
    return threads.filter(({ archived }) => archived).map(({ id }) => id)
  }
  expect(await archivedAfter(1, 2)).toEqual([])
  expect(await archivedAfter(2, 0)).toEqual([])
  expect(await archivedAfter(1, 2)).toEqual([done.threadId])
})
