import { expect, test } from 'vitest'
import type { MessageContentPart } from '../../../contracts/records/threads/promptSegment.ts'
import { buildPlainPromptSegments, buildUserMessageSegments, type PromptChipSegment } from './promptChips.ts'

const text = (words: string): MessageContentPart => ({ kind: 'text', text: words })
const told = (segments: PromptChipSegment[]) =>
  segments.map((one) => (one.chip ? `[${one.chip.kind}]` : one.text)).join('')

test.each<[string, MessageContentPart[], string]>([
  ['a command alone', [text('/compact')], '[command]'],
  [
    'a command and its words',
    [text('/review the '), { kind: 'file', path: 'a.ts', source: 'mention' }],
    '[command]the [file]',
  ],
  ['a path, which is no command', [text('/etc/hosts is wrong')], '/etc/hosts is wrong'],
  ['a leading skill', [{ kind: 'skill', name: 'tidy', invocation: '/tidy' }, text(' up')], '[skill] up'],
  ['a mention right after a command', [text('/ask '), { kind: 'mcp', name: 'tracker' }], '[command][mcp]'],
  ['an attachment', [text('Look'), { kind: 'file', path: 'a.pdf', source: 'attachment' }], 'Look'],
])('shows a message with %s', (_name, content, shown) => {
  expect(told(buildUserMessageSegments(content))).toBe(shown)
})

test('plain text keeps prices, variables and the full stop after a skill', () => {
  expect(told(buildPlainPromptSegments('/go $5 in $HOME with $tidy.'))).toBe(
    '[command]$5 in $HOME with [skill].',
  )
})
