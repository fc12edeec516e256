import { expect, it } from 'vitest'
import { commandLetter } from './commandLetter.ts'

it.each([
  ['a letter, with Shift', { key: 'C', code: 'KeyC' }, 'c'],
  ['a Latin letter in another place', { key: 'a', code: 'KeyQ' }, 'a'],
  ['a letter of Cyrillic', { key: 'с', code: 'KeyC' }, 'c'],
  ['an umlaut', { key: 'ö', code: 'Semicolon' }, 'ö'],
])('returns the letter of a shortcut for %s', (_name, event, letter) =>
  expect(commandLetter(event)).toBe(letter),
)
