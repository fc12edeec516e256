import { expect, it, vi } from 'vitest'
import * as z from 'zod'
import { create } from 'zustand'
import { createTestWebStorage } from '../testWebStorage.ts'
import { keepInSession, keepTyped } from './keepInSession.ts'

it.each([
  ['typed', "the desktop's main window", keepTyped, 'main', 'Half a'],
  ['typed', 'a further window', keepTyped, 'thread', ''],
  ['typed', "a browser's tab", keepTyped, undefined, ''],
  ['shown', "the desktop's main window", keepInSession, 'main', ''],
])('after its end, what was %s in %s is there or not', (_what, _where, keep, windowKind, kept) => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  vi.stubGlobal('quorvaneHost', windowKind && { windowKind })
  const open = () => {
    vi.stubGlobal('sessionStorage', createTestWebStorage())
    const store = create(() => ({ text: '' }))
    keep(store, 'texts', z.object({ text: z.string() }))
    return store
  }
  open().setState({ text: 'Half a' })
  expect(open().getState().text).toBe(kept)
})
