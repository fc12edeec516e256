import { expect, it } from 'vitest'
import { contentSearchText } from './itemPlainText.ts'

it('has the words of a comment on a diff, which its message shows', () => {
  const comment = { kind: 'diff_comment', path: 'a.ts', lineNumber: 3, body: 'Why so high?' }
  expect(contentSearchText([comment, { kind: 'text', text: 'Look' }])).toBe('Why so high?\nLook')
})
