import type { KeyboardEvent } from 'react'
import { expect, it } from 'vitest'
import { isSubmitChord } from './isComposing.ts'

it.each([
  ['a plain one', {}, true],
  ['one that ends a syllable, and comes once more after it', { isComposing: true }, false],
  ["Safari's, after its composition", { keyCode: 229 }, false],
])('decides whether Ctrl+Enter submits: %s', (_name, nativeEvent, expected) => {
  const event = { key: 'Enter', ctrlKey: true, metaKey: false, nativeEvent }
  expect(isSubmitChord(event as KeyboardEvent)).toBe(expected)
})
