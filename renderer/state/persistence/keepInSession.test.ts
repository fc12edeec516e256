import { expect, it, vi } from 'vitest'
import * as z from 'zod'
import { create } from 'zustand'
import { createTestWebStorage } from '../testWebStorage.ts'

const iPhone = 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)'

it.each([
  ['typed', "the desktop's main window", 'keepTyped', { quorvaneHost: { windowKind: 'main' } }, 'Half a'],
  ['typed', 'a further window', 'keepTyped', { quorvaneHost: { windowKind: 'thread' } }, ''],
  ['typed', "a browser's tab", 'keepTyped', { navigator: { userAgent: iPhone, standalone: false } }, ''],
  ['typed', "a phone's app", 'keepTyped', { navigator: { userAgent: iPhone, standalone: true } }, 'Half a'],
  ['shown', "the desktop's main window", 'keepInSession', { quorvaneHost: { windowKind: 'main' } }, ''],
] as const)(
  'decides whether text that was %s in %s is kept after a restart',
  async (_what, _where, name, place, kept) => {
    vi.stubGlobal('localStorage', createTestWebStorage())
    vi.stubGlobal('window', {})
    for (const [key, value] of Object.entries(place)) vi.stubGlobal(key, value)
    vi.resetModules()
    const { [name]: keep } = await import('./keepInSession.ts')
    const open = () => {
      vi.stubGlobal('sessionStorage', createTestWebStorage())
      const store = create(() => ({ text: '' }))
      keep(store, 'texts', z.object({ text: z.string() }))
      return store
    }
    open().setState({ text: 'Half a' })
    expect(open().getState().text).toBe(kept)
  },
)

it("reads text that an earlier version stored in the session of a phone's app", async () => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  vi.stubGlobal('navigator', { userAgent: iPhone, standalone: true })
  vi.resetModules()
  const { keepTyped } = await import('./keepInSession.ts')
  sessionStorage.setItem('texts', '{"text":"Half a"}')
  const store = create(() => ({ text: '' }))
  keepTyped(store, 'texts', z.object({ text: z.string() }))
  expect(store.getState().text).toBe('Half a')
})
