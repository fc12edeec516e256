import { expect, it, vi } from 'vitest'
import { createStore } from 'zustand'
import { mirrorStoreToLocalStorage, readPersistedState } from './mirrorStoreToLocalStorage.ts'

it('stores selected fields in the browser, and writes only those that have changed', () => {
  const stored = new Map<string, string>()
  const setItem = vi.fn((key: string, value: string) => void stored.set(key, value))
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null, setItem })
  const store = createStore(() => ({ width: 1, order: 'manual', noise: 0 }))
  mirrorStoreToLocalStorage(store, 'panel', ({ width, order }) => ({ width, order }))
  store.setState({ noise: 1 })
  expect(setItem).not.toHaveBeenCalled()
  store.setState({ width: 2 })
  expect(readPersistedState('panel')).toEqual({ width: 2, order: 'manual' })
  stored.set('panel', '{"width":2,"order":"created"}') // Written by another window.
  store.setState({ width: 3 })
  expect(readPersistedState('panel')).toEqual({ width: 3, order: 'created' })

  stored.set('enveloped', '{"state":{"width":3},"version":1}')
  stored.set('number', '3')
  stored.set('broken', '{')
  expect(['enveloped', 'number', 'broken'].map(readPersistedState)).toEqual([{ width: 3 }, null, null])
  vi.unstubAllGlobals()
})
