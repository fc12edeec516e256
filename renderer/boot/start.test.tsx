/*
 * Starts the real window once in a browser and then provokes failures in it. `start.tsx` does its
 * work while it is imported, so the page, the bridge and the spies must be ready before that. The
 * tests share this one window and run in order: the last one crashes the interface, which can't be
 * undone.
 */
import { useState } from 'react'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { toast } from '../frame/toast/toast.ts'
import '../theme/theme.css'

vi.mock('../composer/quick/QuickComposerWindowRoot.tsx', () => ({
  // Throws while rendering, not in the click handler, so the error reaches React's error handling.
  // Its message contains a secret that the report must leave out.
  App() {
    const [isBroken, setBroken] = useState(false)
    if (isBroken) throw new Error('The list is empty: https://host/?ticket=s3cret')
    return (
      <button type="button" onClick={() => setBroken(true)}>
        Show the list
      </button>
    )
  },
}))

/**
 * The descriptions of all failure toasts, in the order in which they were raised.
 */
const told: unknown[] = []

const reloadRenderer = vi.fn(async () => {})
const writeText = vi.fn(async (_text: string) => {})

beforeAll(async () => {
  vi.spyOn(toast, 'danger').mockImplementation((_title, options) => `${told.push(options?.description)}`)
  // `start.tsx` throws if this element is missing.
  document.body.innerHTML = '<div id="root"></div>'
  history.replaceState(null, '', '#token=s3cret')
  vi.spyOn(navigator.clipboard, 'writeText').mockImplementation(writeText)
  globalThis.quorvane = { channel: 'nightly', platform: 'linux', windowKind: 'quickComposer', reloadRenderer }
  // A static import would run before the lines above.
  await import('./start.tsx')
})
afterAll(() => delete globalThis.quorvane)
// Clears only the recorded calls, so that `copiedReport` can wait for a count of one.
beforeEach(() => writeText.mockClear())

async function copiedReport() {
  await page.getByRole('button', { name: /Cop/ }).click()
  await expect.poll(() => writeText.mock.calls.length).toBe(1)
  return writeText.mock.calls[0]![0]
}

it('reports an uncaught error once and keeps the app open, but ignores harmless browser errors', async () => {
  const button = page.getByRole('button', { name: 'Show the list' })
  await expect.element(button).toBeVisible()
  // `dispatchEvent` returns false if a listener prevented the default, which is how the window
  // marks a rejection as harmless.
  const reject = (reason: unknown) =>
    window.dispatchEvent(
      new PromiseRejectionEvent('unhandledrejection', {
        promise: Promise.resolve(),
        reason,
        cancelable: true,
      }),
    )
  expect(reject(new DOMException('Transition was skipped', 'AbortError'))).toBe(false)
  // A script can't be loaded because the host is unreachable. The rest of the interface still works, so this
  // isn't reported as a crash.
  expect(reject(new Error('Failed to fetch dynamically imported module: https://host/assets/a.js'))).toBe(
    false,
  )
  // The mark is written before a reload, so its absence shows that none was begun.
  expect(sessionStorage.getItem('quorvane:stale-build-reload')).toBeNull()
  reject(new Error('The push never ended'))
  // The same message again adds no toast, because the first one was never closed.
  reject(new Error('The push never ended'))
  // The only stack frame belongs to an extension, so this error isn't reported either.
  reject(
    Object.assign(new Error('Blocked'), { stack: 'Error: Blocked\n    at chrome-extension://abc/a.js:1:1' }),
  )
  await expect.element(button).toBeVisible()
  expect(told).toEqual(['The push never ended'])
})

it('reports a script that is still missing after a reload', () => {
  const missing = new Error('Failed to fetch dynamically imported module: https://host/assets/a.js?v=s3cret')
  // A mark from just now is younger than the 60,000 ms between reloads. The page therefore doesn't
  // reload, and the error is shown.
  sessionStorage.setItem('quorvane:stale-build-reload', String(Date.now()))
  window.dispatchEvent(
    new ErrorEvent('error', { error: missing, message: missing.message, filename: 'https://host/b.js' }),
  )
  // The text must end at `a.js`, without the query that holds the secret.
  expect(told.at(-1)).toMatch(/https:\/\/host\/assets\/a\.js$/)
})

it('renders the window, and shows the crash screen when rendering fails', async () => {
  expect(document.title).toBe('Quorvane Nightly')
  expect(document.documentElement.dataset).toMatchObject({ platform: 'linux', windowKind: 'quickComposer' })
  await page.getByRole('button', { name: 'Show the list' }).click()

  const report = await copiedReport()
  expect(report).toContain('Kind: render\n')
  expect(report).toContain('Message: The list is empty: https://host/')
  expect(report).toContain('Component stack:\n')
  // Covers both the ticket in the error's message and the token in the page's address.
  expect(report).not.toContain('s3cret')

  await page.getByRole('button', { name: 'Reload' }).click()
  expect(reloadRenderer).toHaveBeenCalledOnce()
})
