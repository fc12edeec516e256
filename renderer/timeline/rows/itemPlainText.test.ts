/*
 * Checks that a diff comment contributes only its body, with a line break before the next part.
 */
import { expect, it } from 'vitest'
import { contentSearchText } from './itemPlainText.ts'

it('the text for searching includes comments on a diff', () => {
  const comment = { kind: 'diff_comment', path: 'a.ts', lineNumber: 3, body: 'Why so high?' }
  expect(contentSearchText([comment, { kind: 'text', text: 'Look' }])).toBe('Why so high?\nLook')
})
