/*
 * Follows `useEnterSends` in a real browser on a simulated touch device, as key events and the
 * height of the visual viewport suggest one kind of keyboard or the other. State carries over from
 * step to step, so their order matters.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type * as HardwareKeyboard from './hardwareKeyboard.ts'

it('sends with Enter on a tablet only if a hardware keyboard is used', async () => {
  vi.spyOn(window, 'matchMedia').mockImplementation(
    (query) =>
      ({
        matches: query.includes('coarse'),
        addEventListener() {},
        removeEventListener() {},
      }) as unknown as MediaQueryList,
  )
  // Imported only now, so that the module already finds the mocked `matchMedia` when it loads.
  const { useEnterSends } = await import('./hardwareKeyboard.ts')
  const { result } = await renderHook(useEnterSends)
  expect(result.current).toBe(false)
  const type = (code: string, key = 'a') => window.dispatchEvent(new KeyboardEvent('keydown', { key, code }))
  type('Enter', 'Enter')
  // Polling for an unchanged value would pass at once, so this gives a wrong update a frame to
  // show up.
  await new Promise(requestAnimationFrame)
  expect(result.current).toBe(false)
  type('KeyA')
  await expect.poll(() => result.current).toBe(true)
  type('')
  await expect.poll(() => result.current).toBe(false)

  // A viewport 300 pixels shorter than the window looks like an open on-screen keyboard, so even a
  // key with a physical code must not count.
  const covered = vi.spyOn(window.visualViewport!, 'height', 'get').mockReturnValue(innerHeight - 300)
  type('KeyA')
  await new Promise(requestAnimationFrame)
  expect(result.current).toBe(false)
  covered.mockReturnValue(innerHeight)
  type('KeyA')
  await expect.poll(() => result.current).toBe(true)
  // Simulate a reload, after which the hardware keyboard is still known.
  const again = './hardwareKeyboard.ts?again'
  // The query suffix makes this a separate module instance with fresh module state.
  const reloaded = (await import(/* @vite-ignore */ again)) as typeof HardwareKeyboard
  expect(reloaded.hasOnScreenKeyboard()).toBe(false)

  // The hardware keyboard is detached, and focusing a field opens the on-screen keyboard.
  covered.mockReturnValue(innerHeight - 300)
  window.visualViewport!.dispatchEvent(new Event('resize'))
  await expect.poll(() => result.current).toBe(false)
})
