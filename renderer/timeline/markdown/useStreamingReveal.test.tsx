import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { updateInNextFrame } from '../../frame/util/frameOrder.ts'
import { useStreamingReveal } from './useStreamingReveal.ts'

it('starts to reveal new text in the same frame in which it arrives', async () => {
  const { result, rerender } = await renderHook((text?: string) => useStreamingReveal(text ?? 'One', true))
  await rerender('One two')
  await expect.poll(() => result.current).toBe('One two')

  // The animation is still running, so it requests its next frame before the new text arrives.
  const shown = await new Promise<string>((resolve) => {
    updateInNextFrame(() => void rerender(`One two${' more'.repeat(200)}`))
    requestAnimationFrame(() => resolve(result.current))
  })
  expect(shown.length).toBeGreaterThan('One two'.length)
})
