/*
 * Checks that each browser tab finds its own view again while the tabs share one stored record.
 * Switching tabs means swapping the stubbed `sessionStorage` and creating a new app storage.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { PersistedState } from '../app/types.ts'
import { createTestWebStorage } from '../testWebStorage.ts'
import { createAppStoreStorage } from './createAppStoreStorage.ts'

afterEach(() => vi.unstubAllGlobals())

it('restores the view of each browser tab, even if another tab has opened something else', async () => {
  const name = 'quorvane-app-v2'
  const tabs = [createTestWebStorage(), createTestWebStorage(), createTestWebStorage()]
  const open = (tab: number) => {
    vi.stubGlobal('sessionStorage', tabs[tab])
    return createAppStoreStorage<PersistedState>()
  }
  const show = async (tab: number, projectId: string) => {
    const storage = open(tab)
    // Reads before writing, as a persisted store does.
    await storage.getItem(name)
    await storage.setItem(name, { state: { view: { kind: 'draft', projectId } }, version: 5 })
  }
  const shown = async (tab: number) => (await open(tab).getItem(name))?.state.view

  await show(0, 'bakery')
  await show(1, 'tides')
  expect(await shown(0)).toEqual({ kind: 'draft', projectId: 'bakery' })
  expect(await shown(1)).toEqual({ kind: 'draft', projectId: 'tides' })
  // This tab has saved no view, so it gets the one in the shared record, last written by tab 1.
  expect(await shown(2)).toEqual({ kind: 'draft', projectId: 'tides' })
})
