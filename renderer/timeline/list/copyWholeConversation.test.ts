/*
 * Checks which text `messageText` returns for items that aren't plain messages: answers and a
 * proposed plan keep their text, while an ordinary tool call gives an empty string, which
 * `readMessages` then leaves out.
 */
import { expect, it } from 'vitest'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { messageText } from './copyWholeConversation.ts'

const questions = [{ question: 'Which oven?', selected: [{ label: 'The old one' }], customAnswer: 'Today' }]

it.each([
  ['answers to questions', 'question_answer', { questions }, 'Which oven?\nThe old one\nToday'],
  ['a proposed plan', 'tool_call', { name: 'ExitPlanMode', args: { plan: '1. Bake' } }, '1. Bake'],
  ['no tool calls', 'tool_call', { name: 'Read', args: { path: 'a.ts' } }, ''],
])('the copied conversation contains %s', (_name, type, payload, text) => {
  expect(messageText({ id: 'a', type, state: 'completed', streams: {}, payload } as RuntimeItem)).toBe(text)
})
