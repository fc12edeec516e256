/*
 * Checks that Ctrl+Enter submits only when no text is being composed.
 */
import type { KeyboardEvent } from 'react'
import { expect, it } from 'vitest'
import { isSubmitChord } from './isComposing.ts'

it.each([
  ['yes, if no text is being composed', {}, true],
  ['not while text is being composed', { isComposing: true }, false],
  ['not when Safari has just finished composing text', { keyCode: 229 }, false],
])('decides whether Ctrl+Enter submits: %s', (_name, nativeEvent, expected) => {
  // Only `nativeEvent` varies, because the composition state is read from there, not from the
  // React event.
  const event = { key: 'Enter', ctrlKey: true, metaKey: false, nativeEvent }
  expect(isSubmitChord(event as KeyboardEvent)).toBe(expected)
})
