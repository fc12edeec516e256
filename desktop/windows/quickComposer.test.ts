/*
 * Overlaps two toggles on a fake window whose opening stays pending until the test releases it,
 * then checks which events reached the page.
 */
import { expect, it } from 'vitest'
import type { Windows } from './openWindows.ts'
import { createQuickComposer } from './quickComposer.ts'

it('does not report the quick composer as shown if the user closed it while it opened', async () => {
  const told: string[] = []
  let finishShowing = () => {}
  const shown = new Promise<void>((resolve) => (finishShowing = resolve))
  let isMinimized = true
  const window = {
    isMinimized: async () => isMinimized,
    hasFocus: async () => true,
    link: { hears: () => true, send: (name: string) => void told.push(name) },
  }
  const windows = {
    find: () => window,
    show() {
      isMinimized = false
      return shown
    },
  }
  const composer = createQuickComposer(() => windows as unknown as Windows, false)
  const opening = composer.toggle()
  // The first toggle awaits its focus and minimized checks before it calls `show`. Without this
  // wait, the second toggle could still find the window minimized and show it again.
  await expect.poll(() => isMinimized).toBe(false)
  await composer.toggle()
  // The first toggle now resumes as press 1 while the count is 2, so it sends nothing.
  finishShowing()
  await opening
  expect(told).toEqual(['onQuickComposerDismissRequested'])
})
