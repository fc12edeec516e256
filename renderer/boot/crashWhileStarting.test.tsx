/*
 * Runs start.tsx with a stubbed app, draft recovery and crash screen, and raises an unhandled
 * rejection while recovery is still pending. The crash screen must stay once recovery ends, and a
 * crash screen that throws must not be rendered over and over.
 */
import { afterAll, expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'

const parts = vi.hoisted(() => ({
  finishRecovery: undefined as (() => void) | undefined,
  isScreenBroken: false,
  failedRenders: 0,
}))
vi.mock('../composer/quick/QuickComposerWindowRoot.tsx', () => ({ App: () => 'The app' }))
vi.mock('./draftRecovery.ts', () => ({
  watchUnsavedDrafts: () => undefined,
  // Stays pending until the test calls finishRecovery, which leaves time to raise the crash in the
  // middle of the start.
  initializeClientDraftRecovery: () => new Promise<void>((resolve) => (parts.finishRecovery = resolve)),
}))
vi.mock('./CrashScreen.tsx', () => ({
  CrashScreen() {
    if (!parts.isScreenBroken) return 'The crash screen'
    parts.failedRenders++
    throw new Error('The crash screen failed.')
  },
}))
afterAll(() => delete globalThis.quorvane)

/**
 * The promise is already resolved, so the browser raises no rejection event of its own.
 */
const crash = () =>
  dispatchEvent(
    new PromiseRejectionEvent('unhandledrejection', {
      promise: Promise.resolve(),
      reason: new Error('Broken'),
    }),
  )
const letRender = () => new Promise((resolve) => setTimeout(resolve, 300))

it('keeps the crash screen while the app continues to start, and stops retrying if that screen fails', async () => {
  document.body.innerHTML = '<div id="root"></div>'
  globalThis.quorvane = { platform: 'linux', windowKind: 'quickComposer' }
  await import('./start.tsx')
  await expect.poll(() => parts.finishRecovery).toBeDefined()
  crash()
  await expect.element(page.getByText('The crash screen')).toBeVisible()
  parts.finishRecovery!()
  // Gives a late render of the app time to replace the crash screen, which the next check would
  // otherwise miss.
  await letRender()
  expect(document.body.textContent).toBe('The crash screen')

  parts.isScreenBroken = true
  crash()
  await expect.poll(() => parts.failedRenders).toBeGreaterThan(0)
  await letRender()
  // React itself retries a failed render a few times, so this isn't 1.
  expect(parts.failedRenders).toBeLessThan(5)
})
