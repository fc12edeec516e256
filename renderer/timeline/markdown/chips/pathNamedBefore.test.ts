/*
 * Checks which full path a bare file name stands for, using one short conversation of messages and
 * a file edit. The search starts at the third item and goes backwards.
 */
import { expect, it } from 'vitest'
import { useAppStore } from '../../../state/app/store.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { pathNamedBefore } from './pathNamedBefore.ts'

const said = (text: string) => ({ type: 'assistant_message', payload: { content: [{ kind: 'text', text }] } })
/**
 * The last message comes after the starting item, so its `web/index.ts` must not be found. Of the
 * two paths in the first message, the later one wins.
 */
const items = [
  said('Both `shop/src/index.ts` and `api/src/index.ts` need it, and so does /my shop/src/cart.ts.'),
  { type: 'file_change', payload: { path: '/home/u/p/shop/src/page.ts' } },
  said('Now `index.ts`, `page.ts` and `lib/util.ts` agree: see `util.ts`. `domain.ts` and `main.ts` stay.'),
  said('Last comes `web/index.ts`.'),
].map(
  (item, index) => ({ streams: {}, state: 'completed', ...item, id: `i${index}` }) as unknown as RuntimeItem,
)

function findPath(name: string) {
  const state = {
    ...useAppStore.getState(),
    runtimeItemIdsByThread: { t1: items.map(({ id }) => id) },
    runtimeItemsByIdByThread: { t1: Object.fromEntries(items.map((item) => [item.id, item])) },
  }
  // The folder is passed because its name contains a space, as does the path expected for
  // `cart.ts`.
  return pathNamedBefore(state, { threadId: 't1', itemId: 'i2' }, name, '/my shop')
}

it.each([
  ['index.ts', 'api/src/index.ts'],
  ['page.ts', '/home/u/p/shop/src/page.ts'],
  ['util.ts', 'lib/util.ts'],
  ['cart.ts', '/my shop/src/cart.ts'],
])('finds the path that %s refers to in a conversation: %s', (name, path) => {
  expect(findPath(name)).toBe(path)
})

it('finds no path for a name that the conversation never mentions with its folder', () => {
  // `main.ts` occurs only without a folder, and `domain.ts` merely ends with the same letters.
  expect(findPath('main.ts')).toBeUndefined()
})
