/*
 * Checks how `matchesChord` compares saved shortcuts with key events, including keys whose typed
 * character differs from the saved one.
 */
import { expect, it } from 'vitest'
import { matchesChord } from './guardKeys.ts'

const NONE = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false }

// With Shift, the comma key types `<`, at index 18 of `SHIFTED`, where `UNSHIFTED` has the comma.
// `˚` matches only through `KeyK`.
it.each([
  ['Ctrl+Shift+Space', { key: ' ', code: 'Space', ctrlKey: true, shiftKey: true }, true],
  ['Ctrl+Shift+Space', { key: ' ', code: 'Space', ctrlKey: true }, false],
  ['ctrl+shift+,', { key: '<', code: 'Comma', ctrlKey: true, shiftKey: true }, true],
  ['ctrl+alt+up', { key: 'ArrowUp', code: 'ArrowUp', ctrlKey: true, altKey: true }, true],
  ['meta+alt+k', { key: '˚', code: 'KeyK', metaKey: true, altKey: true }, true],
])('checks whether the shortcut %s matches the key event %j (expected: %s)', (chord, keys, isPressed) => {
  expect(matchesChord(chord, { ...NONE, ...keys })).toBe(isPressed)
})
