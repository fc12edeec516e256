import { expect, it } from 'vitest'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { buildThreadTranscript, sideChatSnapshotBudget } from './transcripts.ts'

const item = (type: string, payload: object, more = {}) =>
  ({ id: crypto.randomUUID(), type, state: 'completed', streams: {}, payload, ...more }) as RuntimeItem
const said = (type: string, text: string, more = {}) =>
  item(type, { content: [{ kind: 'text', text }] }, more)

const conversation = [
  said('user_message', 'Bake'),
  said('assistant_message', 'x'.repeat(80)),
  item('command_execution', { command: 'make' }),
  said('assistant_message', 'Of a helper', { parentItemId: 'task' }),
  item('plan', { steps: [{ step: 'Knead' }] }),
  said('assistant_message', 'Done'),
]

it.each([
  [
    1000,
    `User:\nBake\n\nAssistant:\n${'x'.repeat(80)}\n\nCommand: make\n\nPlan:\n- [pending] Knead\n\nAssistant:\nDone`,
  ],
  [200, 'User:\nBake\n\n[turns omitted]\n\nCommand: make\n\nPlan:\n- [pending] Knead\n\nAssistant:\nDone'],
  [130, 'User:\nBake\n\n[turns omitted]\n\nPlan:\n- [pending] Knead\n\nAssistant:\nDone'],
])('keeps the first request and the newest turns within %i characters', (budget, expected) => {
  expect(buildThreadTranscript(conversation, budget)).toBe(expected)
})

it('truncates long messages only if the transcript would be too long otherwise', () => {
  const list = said(
    'assistant_message',
    Array.from({ length: 250 }, (_, index) => `- ${index} ${'x'.repeat(80)}`).join('\n'),
  )
  const transcript = (...items: RuntimeItem[]) => buildThreadTranscript([conversation[0]!, ...items])!
  expect(transcript(list)).toContain('- 0 x')
  const many = transcript(...Array.from({ length: 30 }, () => list))
  expect(many).toContain('[message truncated]')
  expect(many.length).toBeLessThan(400_000)
})

it('includes the images, comments, skills and files of a message', () => {
  const content = [
    { kind: 'image', path: '/tmp/a.png', source: 'attachment' },
    { kind: 'diff_comment', path: 'a.ts', lineNumber: 5, side: 'new', staged: false, body: 'Round it' },
    { kind: 'skill', name: 'audit', invocation: '$audit' },
    { kind: 'text', text: ' what ' },
    { kind: 'file', path: 'src/cart.ts', source: 'mention' },
    { kind: 'text', text: ' does' },
  ]
  expect(buildThreadTranscript([item('user_message', { content })])).toBe(
    'User:\n@/tmp/a.png\nReview comment on a.ts:+5 (unstaged):\nRound it\n$audit what @src/cart.ts does',
  )
})

it("includes proposed plans and the user's answers to questions", () => {
  const questions = [{ question: 'Which oven?', selected: [{ label: 'The old one' }], customAnswer: 'Today' }]
  const args = { plan: '1. Bake', planFilePath: '/plans/bake.md' }
  const items = [
    item('question_answer', { questions }),
    item('tool_call', { name: 'Read', args: { path: 'a.ts' } }),
    item('tool_call', {
      name: 'ExitPlanMode',
      args: { plan: '1. Fry' },
      status: 'error',
      wasCancelled: true,
    }),
    item('tool_call', { name: 'ExitPlanMode', args }),
  ]
  expect(buildThreadTranscript(items)).toBe(
    'Question: Which oven?\nUser answer: The old one\nToday\n\nProposed plan, which the user did not accept:\n1. Fry\n\nProposed plan:\n@/plans/bake.md\n1. Bake',
  )
})

it.each([
  ['the next agent', { isUnsent: true }],
  ['later agents', { isUnsent: false, isOnlyContext: true }],
])('tells %s which messages were stopped before they were read', (_who, payload) => {
  const stopped = item('user_message', { content: [{ kind: 'text', text: 'Delete them' }], ...payload })
  expect(buildThreadTranscript([stopped])).toBe(
    'User, in a message that was stopped or failed before any agent read it:\nDelete them',
  )
})

it("limits a side chat's transcript to a part of the model's context", () => {
  expect(['200k', '1M', 'default', undefined].map(sideChatSnapshotBudget)).toEqual([
    280_000, 1_400_000, 400_000, 400_000,
  ])
})
