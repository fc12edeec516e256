/*
 * Moves a fake clock past the caret's ten-second limit and reads the resulting style from a
 * focused textarea.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { stopIdleCaretBlink } from './stopIdleCaretBlink.ts'

afterEach(() => {
  vi.useRealTimers()
  document.body.replaceChildren()
})

it('stops the caret from blinking while nobody types', () => {
  vi.useFakeTimers()
  stopIdleCaretBlink()
  const field = document.body.appendChild(document.createElement('textarea'))
  const blinks = () => getComputedStyle(field).getPropertyValue('caret-animation') === 'auto'
  field.focus()
  vi.advanceTimersByTime(9000)
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }))
  // 18 seconds after the focus, but only 9 after the key, which restarted the timer.
  vi.advanceTimersByTime(9000)
  expect(blinks()).toBe(true)
  // Now 11 seconds after the key.
  vi.advanceTimersByTime(2000)
  expect(blinks()).toBe(false)
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'b', bubbles: true }))
  expect(blinks()).toBe(true)
})
