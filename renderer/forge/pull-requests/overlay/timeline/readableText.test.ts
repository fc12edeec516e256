/*
 * Checks the plain text made from Markdown samples, including text that only resembles markup.
 */
import { expect, it } from 'vitest'
import { readableText } from './readableText.ts'

// `<b>` goes because `</b>` follows it. `<string>` stays for lack of a closing tag, and `<Button>`
// because of its capital letter.
it.each([
  ['**Looks** good, see [the docs](https://a.example) and `run()`.', 'Looks good, see the docs and run().'],
  ['## Steps\n\n1. mix\n2. bake &amp; cool\n\nDone', 'Steps\n\n• mix\n• bake & cool\n\nDone'],
  ['one line\nanother *one*', 'one line\nanother one'],
  ['<!-- template -->\n```suggestion\nlet a_b = 1\n```', 'let a_b = 1'],
  ['Array<string> and <Button> stay, <b>bold</b> goes', 'Array<string> and <Button> stay, bold goes'],
  ['> quoted\n\nsnake_case_name 2 * 3 * 4', 'quoted\n\nsnake_case_name 2 * 3 * 4'],
])('converts the Markdown %j to %j', (markdown, text) => {
  expect(readableText(markdown)).toBe(text)
})
