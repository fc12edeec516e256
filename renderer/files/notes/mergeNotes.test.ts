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

// The order counts as well as the content. With `cab` and `abcd`, the moved order c, a, b wins,
// and d goes after c, its neighbor in the other version, which gives `cdab`.
it.each([
  ['each window adds one', 'a', 'ab', 'ac', 'abc'],
  ['one window adds a todo at the top, and the other at the end', 'a', 'ba', 'ac', 'bac'],
  ['one window completes todo a, and the other deletes todo c', 'abc', 'Abc', 'ab', 'Ab'],
  ['one window reorders them, and the other adds todo d', 'abc', 'cab', 'abcd', 'cdab'],
  ['one window adds todo d, and the other reorders them', 'abc', 'abcd', 'cab', 'cdab'],
  ['both windows complete todo a', 'a', 'A', 'A', 'A'],
  ['one window completes todo a, and the other deletes it', 'ab', 'Ab', 'b', 'b'],
])('merges todos when %s: $2 and $3 become $4 (capitals: done)', (_name, base, mine, theirs, merged) => {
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

// A changed paragraph counts as one removed and one added. If both replace b, then b disappears
// and both replacements stay, theirs first. An identical addition appears once.
it.each([
  ['they change different paragraphs', 'a b c', 'A b c', 'a b C', 'A b C'],
  ['both change the same paragraph', 'a b', 'a mine', 'a theirs', 'a theirs mine'],
  ['each adds a paragraph', 'a', 'a mine', 'a theirs', 'a theirs mine'],
  ['both add the same paragraph', 'a', 'a both mine', 'a both', 'a both mine'],
  ['one changes what the other deletes', 'a b c', 'a B c', 'a c', 'a B c'],
])('merges two edits of a text when %s: $2 and $3 become $4', (_name, base, mine, theirs, merged) => {
  const [before, ours, others] = [base, mine, theirs].map((words) => notes('', text(words)))
  expect(mergeNotes(before!, ours!, others!)?.doc).toEqual(text(merged))
})

// The base document is null and counts as having no blocks, so both texts are additions at the
// same position.
it('merges the first notes that two windows have written', () => {
  expect(mergeNotes(notes(''), notes('', text('mine')), notes('', text('theirs')))?.doc).toEqual(
    text('theirs mine'),
  )
})

// The base is `old` in each row. A plain string has no blocks to merge, so if both sides differ
// from the base and from each other, the whole result is undefined.
it.each([
  ['takes over a plain text that was changed elsewhere', 'old', 'new', 'new'],
  ['keeps a plain text that was changed here', 'new', 'old', 'new'],
  ["can't merge a plain text that was changed here and elsewhere", 'mine', 'theirs', undefined],
])('%s', (_name, mine, theirs, text) => {
  expect(mergeNotes(notes('a', 'old'), notes('a', mine), notes('a', theirs))?.doc).toBe(text)
})
