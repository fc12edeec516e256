/*
 * Checks that `readOrphanedTabs` returns a listed tab that no store holds any more, and leaves out
 * one that a store of this window still holds.
 */
import { expect, it, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { createTestWebStorage } from '../../state/testWebStorage.ts'
import { type ListedTab, listTabs, readOrphanedTabs } from './listedTabs.ts'

it("doesn't treat this window's own tabs as those of a closed window", async () => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  const tab = (id: string): ListedTab => ({ id, title: 'bakery', createdAt: '2026-01-01T00:00:00Z' })
  const closed = createStore<{ tabs: ListedTab[] }>(() => ({ tabs: [] }))
  const own = createStore<{ tabs: ListedTab[] }>(() => ({ tabs: [] }))
  listTabs(own)
  listTabs(closed)
  // This reaches the shared list through the subscription that `listTabs` made, so the stores must
  // be registered before their tabs are set.
  closed.setState({ tabs: [tab('left')] })
  own.setState({ tabs: [tab('own')] })
  closed.getState().tabs = [] // Closing a window triggers no store event.
  expect((await readOrphanedTabs()).map(({ id }) => id)).toEqual(['left'])
})
