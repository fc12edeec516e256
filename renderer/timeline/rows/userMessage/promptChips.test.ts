/*
 * Checks which parts of a prompt become chips and which stay text, both for the stored parts of a
 * message and for a plain string. `told` flattens the resulting segments into one string, with
 * each chip written as its kind in brackets.
 */
import { expect, test } from 'vitest'
import type { MessageContentPart } from '../../../contracts/records/threads/promptSegment.ts'
import { buildPlainPromptSegments, buildUserMessageSegments, type PromptChipSegment } from './promptChips.ts'

const text = (words: string): MessageContentPart => ({ kind: 'text', text: words })
const told = (segments: PromptChipSegment[]) =>
  segments.map((one) => (one.chip ? `[${one.chip.kind}]` : one.text)).join('')

// The space after a command is dropped, while the one after a skill is kept. A mentioned file
// becomes a chip, but an attached one yields no segment.
test.each<[string, MessageContentPart[], string]>([
  ['only a command', [text('/compact')], '[command]'],
  [
    'a command with arguments',
    [text('/review the '), { kind: 'file', path: 'a.ts', source: 'mention' }],
    '[command]the [file]',
  ],
  ['a path, which is not a command', [text('/etc/hosts is wrong')], '/etc/hosts is wrong'],
  ['a skill at the start', [{ kind: 'skill', name: 'tidy', invocation: '/tidy' }, text(' up')], '[skill] up'],
  ['a mention right after a command', [text('/ask '), { kind: 'mcp', name: 'tracker' }], '[command][mcp]'],
  ['an attachment', [text('Look'), { kind: 'file', path: 'a.pdf', source: 'attachment' }], 'Look'],
])('shows a message with %s as $2', (_name, content, shown) => {
  expect(told(buildUserMessageSegments(content))).toBe(shown)
})

test('shows commands and skills in plain text as chips, but not prices or variables', () => {
  // `$5` and `$HOME` stay as typed, whereas `$tidy` becomes a skill and the full stop after it
  // remains text.
  expect(told(buildPlainPromptSegments('/go $5 in $HOME with $tidy.'))).toBe(
    '[command]$5 in $HOME with [skill].',
  )
})
