/*
 * Resizes a real browser page and checks the shared layout state, its listeners and the root
 * attribute. Both tests use the module's one environment, so each ends by restoring a width of
 * 1280 pixels.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { holdLayout, isCompactLayout, subscribeCompactLayout } from './viewport.ts'

it('switches to the phone layout below 768 pixels, and notifies listeners once', async () => {
  const root = document.documentElement
  const listener = vi.fn()
  const unsubscribe = subscribeCompactLayout(listener)
  expect(isCompactLayout()).toBe(false)

  await page.viewport(767, 800)
  await vi.waitFor(() => expect(root.hasAttribute('data-compact-layout')).toBe(true))
  // Still narrow, so the state stays the same and the listener isn't called again.
  await page.viewport(500, 600)
  expect([isCompactLayout(), listener.mock.calls.length]).toEqual([true, 1])

  await page.viewport(768, 800)
  await vi.waitFor(() => expect(root.hasAttribute('data-compact-layout')).toBe(false))
  expect(listener).toHaveBeenCalledTimes(2)
  unsubscribe()
  await page.viewport(1280, 800)
})

it('keeps the current layout while a component holds it', async () => {
  const letGo = holdLayout()
  await page.viewport(500, 800)
  expect(isCompactLayout()).toBe(false)
  letGo()
  // Taken before the microtask queued by `letGo` runs, so that refresh still finds a hold and
  // keeps the wide layout.
  const letGoAgain = holdLayout()
  await Promise.resolve()
  expect(isCompactLayout()).toBe(false)
  letGoAgain()
  await vi.waitFor(() => expect(isCompactLayout()).toBe(true))
  await page.viewport(1280, 800)
})
