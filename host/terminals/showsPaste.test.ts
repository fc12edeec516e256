import { expect, it } from 'vitest'
import { showsPaste } from './showsPaste.ts'

const QUESTION = `
 │ Do you trust the files in this folder?     │
 │                                            │
 │ ● 1. Trust folder (project)                │
 │   2. Don't trust                           │`
const FIELD = `
────────────────────
❯
────────────────────
 ← open sidebar · ? help`
const LONG = 'Please look at the window in the kitchen, and say what is wrong with it'

it.each([
  ['hi', FIELD, FIELD.replace('❯', '❯ hi'), true],
  ['continue', '> continue\nDone.\n> ', '> continue\nDone.\n> continue', true],
  // The program repeats its question.
  ['hi', QUESTION, QUESTION, false],
  // The question comes only after the paste.
  ['hi', FIELD, FIELD + QUESTION, false],
  ['Trust', FIELD, QUESTION, false],
  ['Trust folder (project)', QUESTION, QUESTION, false],
  ['1', QUESTION, QUESTION.replace('●', ' ').replace('  2', '● 2'), false],
  // A narrow field, in columns.
  [LONG, '┃ Ask anything ┃   Files 3', '┃ Please look at the ┃   Files 3\n┃ window in the kitchen ┃', true],
  [LONG, '> ', '> [Pasted text #1 +3 lines]', true],
  ['a\nb\n\n- c', FIELD, FIELD.replace('❯', '❯ a\n  b\n\n  - c'), true],
  // The user has begun to write something else.
  ['hi', '> Well, ', '> Well, hi', true],
  ['/help', '> Type your message', '> /help', true],
  ['👍', '> ', '> 👍', true],
  ['?', '> ', '> 1', false],
])(
  'detects whether the pasted text $0 has arrived on the screen $2: $3 (case %#)',
  (text, before, now, isShown) => {
    expect(showsPaste(before.split('\n'), now.split('\n'), text)).toBe(isShown)
  },
)
