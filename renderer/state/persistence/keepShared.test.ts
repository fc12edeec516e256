/*
 * Checks that two stores on one `localStorage` take over each other's additions and removals, and
 * that a store opened later starts with what is left.
 */
import { expect, it, vi } from 'vitest'
import * as z from 'zod'
import { create } from 'zustand'
import { createTestWebStorage } from '../testWebStorage.ts'
import { keepShared } from './keepShared.ts'

it('syncs single entries between windows, and keeps them after all windows are closed', () => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  const windows: (() => void)[] = []
  // Collects the listeners so that the test can fire them. Any key with the prefix will do, since
  // `catchUp` compares all entries.
  vi.stubGlobal('addEventListener', (_type: string, listen: (event: object) => void) =>
    windows.push(() => listen({ key: 'text:any' })),
  )
  const open = () => {
    const store = create<Record<string, string>>()(() => ({}))
    keepShared(store, 'text:', z.string())
    return store
  }
  const [one, other] = [open(), open()]
  one.setState({ a: 'Half' })
  other.setState({ b: 'A thought' })
  windows.forEach((tellStorageHasChanged) => tellStorageHasChanged())
  expect([one.getState(), other.getState()]).toEqual(Array(2).fill({ a: 'Half', b: 'A thought' }))
  // Replaces the whole state, so `a` is gone and its key is removed from storage.
  one.setState({ b: 'A thought' }, true)
  windows.forEach((tellStorageHasChanged) => tellStorageHasChanged())
  expect(other.getState()).toEqual({ b: 'A thought' })
  expect(open().getState()).toEqual({ b: 'A thought' })
})
