import { expect, it } from 'vitest'
import type { ProjectNotes } from '../../contracts/records/projects/projectNotes.ts'
import { mergeNotes } from './mergeNotes.ts'

type Notes = Pick<ProjectNotes, 'doc' | 'todos'>

/** Creates a todo for each letter. Capital letters are done. */
const notes = (letters: string, doc: ProjectNotes['doc'] = null) => ({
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
  ['mine is done, and theirs lacks another one', 'abc', 'Abc', 'ab', 'Ab'],
  ['mine are reordered, and theirs has a new one', 'abc', 'cab', 'abcd', 'cdab'],
  ['theirs are reordered, and mine has a new one', 'abc', 'abcd', 'cab', 'cdab'],
  ['both sides did the same', 'a', 'A', 'A', 'A'],
  ['mine is done, and theirs was deleted', 'ab', 'Ab', 'b', 'b'],
])('merges todos when %s: $2 and $3 become $4', (_name, base, mine, theirs, merged) => {
  expect(mergeNotes(notes(base), notes(mine), notes(theirs))).toEqual(notes(merged))
})

it('keeps a rewritten todo even if another window has rewritten or deleted it', () => {
  const renamed = (text: string) => ({
    doc: null,
    todos: notes('ab').todos.with(0, { ...notes('A').todos[0]!, text }),
  })
  const texts = (mine: Notes, theirs: Notes) =>
    mergeNotes(notes('ab'), mine, theirs)?.todos.map(({ text, done }) => [text, done])
  expect(texts(renamed('mine'), renamed('theirs'))).toEqual([
    ['theirs', true],
    ['mine', true],
    ['b', false],
  ])
  expect(texts(renamed('mine'), notes('b'))).toEqual([
    ['mine', true],
    ['b', false],
  ])
})

/** Creates a paragraph for each word. */
const text = (words: string) => ({
  type: 'doc',
  content: words.split(' ').map((word) => ({ type: 'paragraph', content: [{ type: 'text', text: word }] })),
})

it.each([
  ['each changes another paragraph', 'a b c', 'A b c', 'a b C', 'A b C'],
  ['both change the same paragraph', 'a b', 'a mine', 'a theirs', 'a theirs mine'],
  ['each adds a paragraph', 'a', 'a mine', 'a theirs', 'a theirs mine'],
  ['both add the same paragraph', 'a', 'a both mine', 'a both', 'a both mine'],
  ['one changes what the other deletes', 'a b c', 'a B c', 'a c', 'a B c'],
])('merges two edits of a text when %s: $2 and $3 become $4', (_name, base, mine, theirs, merged) => {
  const [before, ours, others] = [base, mine, theirs].map((words) => notes('', text(words)))
  expect(mergeNotes(before!, ours!, others!)?.doc).toEqual(text(merged))
})

it('merges the first notes that two windows have written', () => {
  expect(mergeNotes(notes(''), notes('', text('mine')), notes('', text('theirs')))?.doc).toEqual(
    text('theirs mine'),
  )
})

it.each([
  ['old', 'old', 'new', 'new'],
  ['old', 'new', 'old', 'new'],
  ['old', 'mine', 'theirs', undefined],
])('merges a plain text (before: %s, mine: %s, theirs: %s) to %s', (base, mine, theirs, text) => {
  expect(mergeNotes(notes('a', base), notes('a', mine), notes('a', theirs))?.doc).toBe(text)
})
