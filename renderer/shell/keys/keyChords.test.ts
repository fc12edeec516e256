/*
 * Checks how a key press becomes shortcut text, on several platforms and keyboard layouts. Partial
 * events are merged over an event without modifiers, so a case states only what matters to it.
 */
import { expect, it } from 'vitest'
import { type ChordEvent, keybindingFromEvent } from './keyChords.ts'

const NONE = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false }
const ctrl = { ctrlKey: true }

// The typed character wins unless it is foreign: "ö" is Latin and stays, while "л" gives way to
// its position, KeyK. On macOS, Option alone types text, so "π" stays, but with Command it becomes
// "p".
it.each<[string, string, Partial<ChordEvent>, string]>([
  ['a letter', 'linux', { ...ctrl, key: 'K', code: 'KeyK', shiftKey: true }, 'ctrl+shift+k'],
  ['a letter on another keyboard layout', 'linux', { ...ctrl, key: 'a', code: 'KeyQ' }, 'ctrl+a'],
  ['a Cyrillic letter', 'linux', { ...ctrl, key: 'л', code: 'KeyK' }, 'ctrl+k'],
  ['a punctuation key on a Cyrillic keyboard', 'win32', { ...ctrl, key: 'б', code: 'Comma' }, 'ctrl+,'],
  ['an umlaut', 'linux', { ...ctrl, key: 'ö', code: 'Semicolon' }, 'ctrl+ö'],
  ['a character typed with Option', 'darwin', { key: 'π', code: 'KeyP', altKey: true }, 'alt+π'],
  [
    'Option and another modifier',
    'darwin',
    { key: 'π', code: 'KeyP', altKey: true, metaKey: true },
    'meta+alt+p',
  ],
  ['a dead key', 'darwin', { key: 'Dead', code: 'KeyN', altKey: true, metaKey: true }, 'meta+alt+n'],
])('reads a shortcut with %s as $3', (_name, platform, event, chord) => {
  expect(keybindingFromEvent({ ...NONE, key: '', code: '', ...event }, platform)).toBe(chord)
})

// "Control" is normalized to "ctrl", which is itself a modifier.
it('reads no shortcut while only a modifier is pressed', () => {
  const event = { ...NONE, ...ctrl, key: 'Control', code: 'ControlLeft' }
  expect(keybindingFromEvent(event, 'linux')).toBe('')
})
