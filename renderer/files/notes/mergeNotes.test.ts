import { expect, it } from 'vitest'
import { mergeNotes } from './mergeNotes.ts'

/** A todo for each letter; a capital is done. */
const notes = (letters: string, doc: string | null = null) => ({
  doc,
  todos: Array.from(letters, (letter) => ({
    id: letter.toLowerCase(),
    text: letter.toLowerCase(),
    done: letter !== letter.toLowerCase(),
    createdAt: '2024-01-01',
  })),
})

it.each([
  ['one is added on each side', 'a', 'ab', 'ac', 'abc'],
  ['one is added at the top', 'a', 'ba', 'ac', 'bac'],
  ['mine is done, theirs is gone', 'abc', 'Abc', 'ab', 'Ab'],
  ['mine are moved, theirs is added', 'abc', 'cab', 'abcd', 'cdab'],
  ['theirs are moved, mine is added', 'abc', 'abcd', 'cab', 'cdab'],
  ['both did the same', 'a', 'A', 'A', 'A'],
  ['both changed one', 'ab', 'Ab', 'b', undefined],
])('when %s', (_name, base, mine, theirs, merged) => {
  expect(mergeNotes(notes(base), notes(mine), notes(theirs))).toEqual(merged && notes(merged))
})

it.each([
  ['old', 'old', 'new', 'new'],
  ['old', 'new', 'old', 'new'],
  ['old', 'mine', 'theirs', undefined],
])('keeps the text that was changed: %s, %s and %s', (base, mine, theirs, text) => {
  expect(mergeNotes(notes('a', base), notes('a', mine), notes('a', theirs))?.doc).toBe(text)
})
