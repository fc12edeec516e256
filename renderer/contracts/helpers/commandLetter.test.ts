/*
 * Checks which letter a shortcut means: the typed character if it is ASCII, otherwise the key's
 * position, or the character after all if the position names no letter.
 */
import { expect, it } from 'vitest'
import { commandLetter } from './commandLetter.ts'

it.each([
  ['a letter with Shift', { key: 'C', code: 'KeyC' }, 'c'],
  ['a letter on another keyboard layout', { key: 'a', code: 'KeyQ' }, 'a'],
  ['a Cyrillic letter', { key: 'с', code: 'KeyC' }, 'c'],
  ['an umlaut', { key: 'ö', code: 'Semicolon' }, 'ö'],
])('reads %s in a shortcut as $2', (_name, event, letter) => expect(commandLetter(event)).toBe(letter))
