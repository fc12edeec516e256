/*
 * Compares screens from before and after a paste, split into lines as `enterText` passes them. A
 * true result leads to Enter, so a question mistaken for the pasted text would be answered
 * unasked.
 */
import { expect, it } from 'vitest'
import { showsPaste } from './showsPaste.ts'

const QUESTION = `
 │ Do you trust the files in this folder?     │
 │                                            │
 │ ● 1. Trust folder (project)                │
 │   2. Don't trust                           │`
/**
 * Cases put the pasted text after `❯`, between lines that stay the same.
 */
const FIELD = `
────────────────────
❯
────────────────────
 ← open sidebar · ? help`
const LONG = 'Please look at the window in the kitchen, and say what is wrong with it'

// The text needn't appear literally: it may be wrapped between borders, cut off beside a sidebar,
// or replaced by a placeholder.
it.each([
  ['in an empty field', 'hi', FIELD, FIELD.replace('❯', '❯ hi')],
  ['below the same text', 'continue', '> continue\nDone.\n> ', '> continue\nDone.\n> continue'],
  [
    'in a narrow column',
    LONG,
    '┃ Ask anything ┃   Files 3',
    '┃ Please look at the ┃   Files 3\n┃ window in the kitchen ┃',
  ],
  ['as a placeholder', LONG, '> ', '> [Pasted text #1 +3 lines]'],
  ['in several lines', 'a\nb\n\n- c', FIELD, FIELD.replace('❯', '❯ a\n  b\n\n  - c')],
  ['after what the user has begun to write', 'hi', '> Well, ', '> Well, hi'],
  ['in place of a hint', '/help', '> Type your message', '> /help'],
  ['without any letters', '👍', '> ', '> 👍'],
])('detects that a pasted text has arrived on the screen %s', (_name, text, before, now) => {
  expect(showsPaste(before.split('\n'), now.split('\n'), text)).toBe(true)
})

// Text that was already visible, or that belongs to a question, doesn't count. In the case of `1`,
// only the marker moves, from the first answer to the second.
it.each([
  ['the program repeats its question', 'hi', QUESTION, QUESTION],
  ['the program asks a question after the paste', 'hi', FIELD, FIELD + QUESTION],
  ['a new question contains the text', 'Trust', FIELD, QUESTION],
  ['a repeated question contains the text', 'Trust folder (project)', QUESTION, QUESTION],
  ['the paste selects another answer', '1', QUESTION, QUESTION.replace('●', ' ').replace('  2', '● 2')],
  ['another character appears', '?', '> ', '> 1'],
])('does not detect a pasted text if %s', (_name, text, before, now) => {
  expect(showsPaste(before.split('\n'), now.split('\n'), text)).toBe(false)
})
