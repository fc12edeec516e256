import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { isCompactLayout, subscribeCompactLayout } from './viewport.ts'

it('switches to the phone layout below 768 pixels, and says so once', async () => {
  const root = document.documentElement
  const listener = vi.fn()
  const unsubscribe = subscribeCompactLayout(listener)
  expect(isCompactLayout()).toBe(false)

  await page.viewport(767, 800)
  await vi.waitFor(() => expect(root.hasAttribute('data-compact-layout')).toBe(true))
  await page.viewport(500, 600)
  expect([isCompactLayout(), listener.mock.calls.length]).toEqual([true, 1])

  await page.viewport(768, 800)
  await vi.waitFor(() => expect(root.hasAttribute('data-compact-layout')).toBe(false))
  expect(listener).toHaveBeenCalledTimes(2)
  unsubscribe()
  await page.viewport(1280, 800)
})
