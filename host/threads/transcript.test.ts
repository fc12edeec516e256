import { expect, it } from 'vitest'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import { createHistories } from '../history/histories.ts'
import { openStore } from '../store/openStore.ts'
import { transcriptOf } from './transcript.ts'

function conversation() {
  const histories = createHistories(openStore(':memory:'))
  const say = (itemId: string, ...content: MessageContentPart[]) =>
    histories.apply('t', [
      { type: 'item.started', threadId: 't', itemId, itemType: 'user_message', payload: { content } },
      { type: 'item.completed', threadId: 't', itemId },
    ])
  return { histories, say }
}

it('a transcript includes review comments and mentions, and shortens a long pasted log', () => {
  const { histories, say } = conversation()
  const comment = { path: 'sum.ts', lineNumber: 3, side: 'new', staged: false, body: 'Rename this' } as const
  say('1', { kind: 'diff_comment', ...comment }, { kind: 'thread', threadId: 'x', title: 'Names' })
  say('2', { kind: 'text', text: `Why?${'x'.repeat(200_000)}Killed` })
  const said = transcriptOf(histories, 't')
  expect(said.replace(/x+/g, 'x')).toBe('User: sum.ts:3 Rename this\n@Names\n\nUser: Why?x\n[...]\nxKilled')
  expect(said.length).toBeLessThan(60_000)
})

it('a transcript keeps the first message of a long conversation, and shows where messages were left out', () => {
  const { histories, say } = conversation()
  const texts = ['Never push', 'a', 'b', 'c', 'd', 'e'].map((text, at) => (at ? text.repeat(15_000) : text))
  for (const [at, text] of texts.entries()) say(String(at), { kind: 'text', text })
  expect(transcriptOf(histories, 't', '5').replace(/(.)\1{9,}/g, '$1')).toBe(
    'User: Never push\n\n[earlier messages left out]\n\nUser: b\n\nUser: c\n\nUser: d',
  )
})

it('a transcript includes questions, answers, plans and unsent messages, but not the messages of helpers', () => {
  const histories = createHistories(openStore(':memory:'))
  const add = (itemId: string, itemType: string, payload: object, parentItemId?: string) =>
    histories.apply('t', [
      {
        type: 'item.started',
        threadId: 't',
        itemId,
        itemType,
        payload: { ...payload },
        ...(parentItemId && { parentItemId }),
      },
      { type: 'item.completed', threadId: 't', itemId },
    ])
  const content = [
    { kind: 'image', path: '/data/7/shop window.png', name: 'shop window.png', source: 'attachment' },
    { kind: 'text', text: 'Build this' },
  ]
  add('1', 'user_message', { content })
  add('2', 'tool_call', { name: 'Task' })
  add('3', 'user_message', { content: [{ kind: 'text', text: 'Look for prices' }] }, '2')
  const questions = [{ question: 'Which currency?', selected: [{ label: 'Euro' }], customAnswer: 'No cents' }]
  add('4', 'question_answer', { questions })
  add('5', 'tool_call', { name: 'ExitPlanMode', args: { plan: '1. List the prices' } })
  add('6', 'tool_call', { name: 'ExitPlanMode', args: { plan: '1. Hide them' }, wasCancelled: true })
  add('7', 'user_message', { content: [{ kind: 'text', text: 'Delete them' }], isUnsent: true })
  expect(transcriptOf(histories, 't')).toBe(
    "User: @/data/7/shop window.png\nBuild this\n\nQuestion: Which currency?\nUser answer: Euro\nNo cents\n\nAgent's plan: 1. List the prices\n\nAgent's plan, which the user did not accept: 1. Hide them\n\nUser, in a message that was stopped or failed before any agent read it: Delete them",
  )
})
