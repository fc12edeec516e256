import { expect, it, vi } from 'vitest'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createHistories } from '../history/histories.ts'
import { createCatalog } from '../store/catalog.ts'
import { writeHostValue } from '../store/hostValues.ts'
import { openStore } from '../store/openStore.ts'
import { recoverThreads } from './recoverThreads.ts'
import type { ThreadParts } from './threadParts.ts'

const HOUR_MS = 3_600_000
const threadId = 't'
const call = { threadId, itemId: 'agent' }

it.each<[string, RuntimeEvent[]]>([
  [
    'a command',
    [
      {
        type: 'background_tasks.changed',
        threadId,
        tasks: [{ taskId: 'c', kind: 'command', category: 'command', description: 'npm start' }],
      },
    ],
  ],
  [
    'a sub-agent',
    [
      { type: 'item.started', ...call, itemType: 'tool_call', payload: { isSubAgent: true } },
      { type: 'item.updated', ...call, payload: { subAgentBackground: true } },
    ],
  ],
])('marks %s in the background as ended after the host was killed', (_name, left) => {
  const store = openStore(':memory:')
  const catalog = createCatalog(store)
  catalog.saveThread({ id: threadId, status: 'finished' } as never)
  const histories = createHistories(store)
  histories.apply(threadId, [
    { type: 'turn.started', threadId },
    ...left,
    { type: 'turn.completed', threadId, state: 'completed' },
  ])
  recoverThreads({ host: { catalog, store }, histories } as unknown as ThreadParts)
  expect(histories.states.read(threadId)).toEqual({})
  expect(histories.items.unfinished(threadId)).toEqual([])
})

it("doesn't count waiting for the user as working time if the host was killed during the turn", () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 9 * HOUR_MS })
  const store = openStore(':memory:')
  const catalog = createCatalog(store)
  const at = (hours: number) => new Date(hours * HOUR_MS).toISOString()
  const row = { id: threadId, status: 'needs_approval', activeTurnStartedAt: at(0), updatedAt: at(2) }
  catalog.saveThread({ ...row, turnWaitedMs: HOUR_MS } as never)
  // Pretend that the host was killed after eight hours.
  writeHostValue(store, 'aliveAt', 8 * HOUR_MS)
  const histories = createHistories(store)
  recoverThreads({ host: { catalog, store }, histories } as unknown as ThreadParts)
  vi.useRealTimers()
  const { startedAt, endedAt, waitedMs = 0 } = histories.turns.page(threadId, 1).turns[0]!
  expect(Date.parse(endedAt) - Date.parse(startedAt) - waitedMs).toBe(HOUR_MS)
})

it('records an interrupted turn only once, however often the host restarts', () => {
  const store = openStore(':memory:')
  const catalog = createCatalog(store)
  catalog.saveThread({
    id: threadId,
    status: 'working',
    activeTurnStartedAt: '2026-05-04T09:00:00.000Z',
    updatedAt: '2026-05-04T09:00:00.000Z',
  } as never)
  const histories = createHistories(store)
  const restart = () => recoverThreads({ host: { catalog, store }, histories } as unknown as ThreadParts)
  restart()
  // The thread's state after a user has opened it, which starts its agent.
  catalog.saveThread({ ...catalog.thread(threadId)!, status: 'idle' })
  restart()
  expect(histories.turns.page(threadId, 5).turns).toHaveLength(1)
})
