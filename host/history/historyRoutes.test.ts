import { expect, it } from 'vitest'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadSnapshot } from '../../renderer/contracts/records/threads/threadSnapshot.ts'
import { createEventHub } from '../events/eventHub.ts'
import { createCatalog } from '../store/catalog.ts'
import { openStore } from '../store/openStore.ts'
import type { ThreadParts } from '../threads/threadParts.ts'
import { createHistories } from './histories.ts'
import { createHistoryRoutes } from './historyRoutes.ts'

it('returns older items that are still in progress along with the newest ones', () => {
  const threadId = 't'
  const store = openStore(':memory:')
  const catalog = createCatalog(store)
  catalog.saveThread({ id: threadId } as never)
  const histories = createHistories(store)
  const start = (itemId: string, itemType = 'tool_call', parentItemId?: string): RuntimeEvent => {
    const item = { type: 'item.started' as const, threadId, itemId, itemType, payload: {} }
    return parentItemId ? { ...item, parentItemId } : item
  }
  const end = (itemId: string): RuntimeEvent => ({ type: 'item.completed', threadId, itemId })
  histories.apply(threadId, [
    start('helper'),
    start('plan', 'plan'),
    start('done'),
    end('done'),
    start("the helper's plan", 'plan', 'helper'),
    start('1', 'tool_call', 'done'),
    start('2', 'tool_call', 'helper'),
    start('3'),
  ])
  const parts = {
    host: { store, catalog, events: createEventHub() },
    histories,
    feed: { flush: () => undefined },
    threads: { liveFieldsOf: () => ({}), requestItems: () => [] },
  }
  const [history] = createHistoryRoutes(parts as unknown as ThreadParts)
  const openItems = (limit: string) => {
    const call = { params: { threadId }, query: new URLSearchParams({ limit }) }
    return (history!.handle(call as never) as ThreadSnapshot).openItems?.map(({ id }) => id)
  }
  expect(openItems('3')).toEqual(['helper', 'plan'])
  expect(openItems('20')).toEqual([])
})
