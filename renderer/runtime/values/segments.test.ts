/*
 * Checks how prompt segments become text for the agent and content for the timeline. The last test
 * sends a quote through `setQuotesApart` and then `segmentsToPromptText`, the order in which
 * spacing is added and the segments are joined.
 */
import { expect, it } from 'vitest'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import {
  segmentPromptText,
  segmentsToMessageContent,
  segmentsToPromptText,
  setQuotesApart,
  trimAroundQuotes,
} from './segments.ts'

it('formats a review comment for the agent', () => {
  const comment = {
    kind: 'diff_comment',
    path: 'src/a.rs',
    side: 'old',
    lineNumber: 12,
    staged: true,
  } as const
  // The old side is written as `-` before the line number, and the body is trimmed.
  expect(segmentPromptText({ ...comment, body: '  fix\n' })).toBe(
    'Review comment on src/a.rs:-12 (staged):\nfix',
  )
  expect(segmentPromptText({ ...comment, lineText: 'let most = 3000;', body: 'fix' })).toBe(
    'Review comment on src/a.rs:-12 (staged):\n> let most = 3000;\n\nfix',
  )
})

it.each<[string, PromptSegment[], object[]]>([
  ['only an empty text', [{ kind: 'text', content: '' }], [{ kind: 'text', text: 'hi' }]],
  ['no segments', [], [{ kind: 'text', text: 'hi' }]],
  [
    'an image without a type',
    [{ kind: 'attachment', path: '/tmp/shot.webp' }],
    [{ kind: 'image', mimeType: 'image/webp', dataUrl: 'quorvane-local://local/tmp/shot.webp' }],
  ],
  [
    'an attached and a mentioned file',
    [
      { kind: 'attachment', path: '/tmp/log.txt' },
      { kind: 'file', path: 'src/log.ts' },
    ],
    [
      { kind: 'file', name: 'log.txt', source: 'attachment' },
      { kind: 'file', name: 'log.ts', source: 'mention' },
    ],
  ],
])('converts the prompt "hi" with %s to the content of a message', (_case, segments, content) => {
  // "hi" is used only if no segment yields a part. `toMatchObject` lets rows omit fields such as
  // `path`.
  expect(segmentsToMessageContent('hi', segments)).toMatchObject(content)
})

// `/review ` is trimmed to `/review`, which counts as a command, so one space precedes the quote
// instead of a blank line. In the row with `a:`, the blank lines go but the indentation stays.
// Whitespace alone is dropped entirely.
it.each([
  ['', 'why?', 'const x\n\nwhy?'],
  ['', '\u00a0 why?', 'const x\n\nwhy?'],
  ['', ' ', 'const x'],
  ['', ' \n\n  a:\n  b:', 'const x\n\n  a:\n  b:'],
  ['why? ', '', 'why?\n\nconst x'],
  ['/review ', 'Is it right?', '/review const x\n\nIs it right?'],
  ['rename:\n', 'to y', 'rename:\n\nconst x\n\nto y'],
])('with %j before and %j after the quote "const x", the prompt is %j', (before, behind, prompt) => {
  // Only `selection` marks the middle text as a quote.
  const segments = [
    { kind: 'text' as const, content: before },
    { kind: 'text' as const, content: 'const x', selection: true as const },
    { kind: 'text' as const, content: behind },
  ]
  const apart = setQuotesApart(segments)
  expect(segmentsToPromptText(apart)).toBe(prompt)
  // Editing a queued message must remove the blank lines that `setQuotesApart` has added between its
  // segments.
  expect(trimAroundQuotes(apart)).toEqual(trimAroundQuotes(segments))
})
