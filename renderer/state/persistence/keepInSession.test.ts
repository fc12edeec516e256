/*
 * Checks what survives a restart of the app, by opening the same store twice with a new
 * `sessionStorage` each time. The first store's change is written by its subscription, and the
 * second store reads it back during setup. Text is thus kept only if it went to `localStorage`,
 * which depends on the stubbed globals.
 */
import { expect, it, vi } from 'vitest'
import * as z from 'zod'
import { create } from 'zustand'
import { createTestWebStorage } from '../testWebStorage.ts'

const iPhone = 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X)'

it.each([
  [
    'keeps typed text',
    "the desktop's main window",
    'keepTyped',
    { quorvaneHost: { windowKind: 'main' } },
    'Half a',
  ],
  ['drops typed text', 'a further window', 'keepTyped', { quorvaneHost: { windowKind: 'thread' } }, ''],
  [
    'drops typed text',
    "a browser's tab",
    'keepTyped',
    { navigator: { userAgent: iPhone, standalone: false } },
    '',
  ],
  [
    'keeps typed text',
    "a phone's app",
    'keepTyped',
    { navigator: { userAgent: iPhone, standalone: true } },
    'Half a',
  ],
  [
    'drops the view state',
    "the desktop's main window",
    'keepInSession',
    { quorvaneHost: { windowKind: 'main' } },
    '',
  ],
] as const)('a restart %s in %s', async (_what, _where, name, place, kept) => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  vi.stubGlobal('window', {})
  for (const [key, value] of Object.entries(place)) vi.stubGlobal(key, value)
  // Without this, the import would reuse the modules of an earlier row, with anything they derived
  // from that row's globals.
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
})

it("reads text that an earlier version stored in the session of a phone's app", async () => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  vi.stubGlobal('sessionStorage', createTestWebStorage())
  vi.stubGlobal('navigator', { userAgent: iPhone, standalone: true })
  vi.resetModules()
  const { keepTyped } = await import('./keepInSession.ts')
  // Must be stored before `keepTyped` runs, which reads only once, at setup. `localStorage` is
  // empty, so its lookup gives null and the session's text is used.
  sessionStorage.setItem('texts', '{"text":"Half a"}')
  const store = create(() => ({ text: '' }))
  keepTyped(store, 'texts', z.object({ text: z.string() }))
  expect(store.getState().text).toBe('Half a')
})
