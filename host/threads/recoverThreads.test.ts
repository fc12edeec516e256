import { expect, it } from 'vitest'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createHistories } from '../history/histories.ts'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import { recoverThreads } from './recoverThreads.ts'
import type { ThreadParts } from './threadParts.ts'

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
])('ends %s that ran in the background when the host was killed', (_name, left) => {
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
