import { expect, it } from 'vitest'
import { type ChordEvent, keybindingFromEvent } from './keyChords.ts'

const NONE = { ctrlKey: false, metaKey: false, altKey: false, shiftKey: false }
const ctrl = { ctrlKey: true }

it.each<[string, string, Partial<ChordEvent>, string]>([
  ['a letter', 'linux', { ...ctrl, key: 'K', code: 'KeyK', shiftKey: true }, 'ctrl+shift+k'],
  ['a letter that lies elsewhere', 'linux', { ...ctrl, key: 'a', code: 'KeyQ' }, 'ctrl+a'],
  ['a letter of Cyrillic', 'linux', { ...ctrl, key: 'л', code: 'KeyK' }, 'ctrl+k'],
  ['a sign under Cyrillic', 'win32', { ...ctrl, key: 'б', code: 'Comma' }, 'ctrl+,'],
  ['an umlaut', 'linux', { ...ctrl, key: 'ö', code: 'Semicolon' }, 'ctrl+ö'],
  ['what Option types', 'darwin', { key: 'π', code: 'KeyP', altKey: true }, 'alt+π'],
  ['Option in a shortcut', 'darwin', { key: 'π', code: 'KeyP', altKey: true, metaKey: true }, 'meta+alt+p'],
  ['a dead key', 'darwin', { key: 'Dead', code: 'KeyN', altKey: true, metaKey: true }, 'meta+alt+n'],
  ['a modifier alone', 'linux', { ...ctrl, key: 'Control', code: 'ControlLeft' }, ''],
])('reads a shortcut with %s', (_name, platform, event, chord) => {
  expect(keybindingFromEvent({ ...NONE, key: '', code: '', ...event }, platform)).toBe(chord)
})
