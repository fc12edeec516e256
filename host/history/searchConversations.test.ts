import { monitorEventLoopDelay } from 'node:perf_hooks'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { HostContext } from '../hostContext.ts'
import { openStore, type Store } from '../store/openStore.ts'
import { searchConversations } from './searchConversations.ts'

let store: Store
beforeAll(() => {
  store = openStore(':memory:')
})
afterAll(() => store.close())

const catalog = {
  thread: (id: string) => ({ id, projectId: 'p', title: id, archived: false }),
  project: () => ({ name: 'P' }),
}
let said = 0
function say(text: string): void {
  said += 1
  store
    .prepare(
      `INSERT INTO items (thread_id, position, id, type, state, payload, streams)
       VALUES ('t', ?, ?, 'assistant_message', 'completed', '{}', ?)`,
    )
    .run(said, `i${said}`, JSON.stringify({ assistant_text: text }))
}
const search = (query: string, cursor: string | null = null) =>
  searchConversations({ store, catalog } as unknown as HostContext, {
    query,
    cursor,
    signal: new AbortController().signal,
  })

it('finds every message that holds the words, newest first and in pages', async () => {
  for (let index = 1; index <= 1200; index += 1)
    say(index % 20 === 0 ? `Costs 5% of C:\\Work "${index}"` : 'no')
  const first = await search('5% OF c:\\work "')
  const second = await search('5% OF c:\\work "', first.nextCursor)
  const found = [...first.entries, ...second.entries].map(({ itemId }) => Number(itemId.slice(1)))
  expect(found).toEqual(Array.from({ length: 60 }, (_, index) => 1200 - index * 20))
  expect(second.nextCursor).toBeNull()
})

it('keeps nobody waiting over a long text that repeats itself', async () => {
  say('a'.repeat(4_000_000))
  const delay = monitorEventLoopDelay({ resolution: 5 })
  delay.enable()
  expect(await search(`${'a'.repeat(10_000)}b`)).toMatchObject({ entries: [expect.anything()] })
  expect(await search(`${'a'.repeat(190)}b`)).toMatchObject({ entries: [] })
  expect(delay.max / 1e6).toBeLessThan(3000)
})
