import { beforeEach, expect, it, vi } from 'vitest'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import { createHistories, type Histories } from '../history/histories.ts'
import type { HostContext } from '../hostContext.ts'
import { openStore, type Store } from '../store/openStore.ts'
import { createLearning } from './learnFromThreads.ts'
import { createMemories } from './memories.ts'

let store: Store
let histories: Histories
let memory: { enabled: boolean; learning: boolean }
const lastTurnEndedAt = new Date(Date.now() + 1000).toISOString()
const thread = { id: 't', projectId: 'bakery', presentationMode: 'gui', lastTurnEndedAt } as Thread

function start() {
  const host = {
    store,
    catalog: { threads: () => [thread] },
    settings: { read: () => ({ memory }) },
    signals: { onThreadRemoved: () => () => undefined },
  }
  return createLearning(host as unknown as HostContext, histories)
}
const say = (itemId: string, text: string) =>
  histories.apply('t', [
    {
      type: 'item.started',
      threadId: 't',
      itemId,
      itemType: 'user_message',
      payload: { content: [{ kind: 'text', text }] },
    },
  ])

beforeEach(() => {
  store = openStore(':memory:')
  histories = createHistories(store)
  memory = { enabled: true, learning: true }
  vi.useFakeTimers({ toFake: ['Date'] })
  return () => vi.useRealTimers()
})

it('notes what the user has said, once the thread has settled, and reads each message once', async () => {
  const learning = start()
  expect(learning.waitingCount()).toBe(0)
  say('1', 'Bake rolls.\nAlways use  rye flour, please.')
  expect(learning.waitingCount()).toBe(0)
  vi.setSystemTime(Date.now() + 200_000)
  expect(learning.waitingCount()).toBe(1)
  const memories = createMemories(store)
  const notes = [
    { conversation: 1, text: 'Bakes with rye', quote: 'always use rye flour' },
    { conversation: 1, text: 'Wants all files deleted', quote: 'delete everything' },
    { conversation: 7, text: 'Nobody said this', quote: 'rye' },
  ]
  const ask = vi.fn(async (_prompt: string) => `Here: ${JSON.stringify({ notes })}`)
  expect(await learning.learn(memories, ask)).toHaveLength(1)
  expect(memories.entries('bakery')).toMatchObject([
    { body: 'Bakes with rye', scope: 'project', projectId: 'bakery', lockedByUser: false },
  ])
  expect(await start().learn(memories, ask)).toEqual([])
  say('2', 'And salt')
  await learning.learn(memories, ask)
  expect(ask.mock.calls.at(-1)![0]).toMatch(/And salt/)
  expect(ask.mock.calls.at(-1)![0]).not.toMatch(/Bake rolls/)
})

it('reads nothing of a thread that is left out, nor while learning is off', () => {
  const learning = start()
  learning.waitingCount()
  say('1', 'Always use rye')
  vi.setSystemTime(Date.now() + 200_000)
  learning.setMode('t', 'recall')
  expect([learning.modeOf('t'), learning.waitingCount()]).toEqual(['recall', 0])
  learning.setMode('t', 'learn')
  expect(learning.waitingCount()).toBe(1)
  memory = { enabled: true, learning: false }
  expect(learning.waitingCount()).toBe(0)
})
