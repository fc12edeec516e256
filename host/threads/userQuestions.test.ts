import type { CreateElicitationRequest, RequestPermissionRequest } from '@agentclientprotocol/sdk/unstable'
import { expect, it } from 'vitest'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createOpenRequests } from './openRequests.ts'

const choice = (label: string) => ({
  const: label,
  title: label,
  description: `${label} bread`,
  _meta: { '_claude/askUserQuestionOption': { preview: `(${label})` } },
})
const ownWords = { type: 'string', title: 'Other' }
/** A form in which Claude asks two questions at once. */
const asked = {
  mode: 'form',
  sessionId: 's',
  message: 'Please answer the following questions.',
  requestedSchema: {
    type: 'object',
    properties: {
      question_0: {
        type: 'string',
        title: 'Bread',
        description: 'Which bread?',
        oneOf: ['Rye', 'Spelt'].map(choice),
      },
      question_0_custom: ownWords,
      question_1: {
        type: 'array',
        title: 'With',
        description: 'What else?',
        items: { anyOf: ['Seeds', 'Nuts'].map(choice) },
      },
      question_1_custom: ownWords,
    },
  },
} as unknown as CreateElicitationRequest

it.each([
  [
    { question_0: 'Rye', question_1: ['Seeds', 'Nuts'] },
    { question_0: 'Rye', question_1: ['Seeds', 'Nuts'] },
  ],
  [
    { question_0: 'None', question_1: ['Nuts'] },
    { question_0_custom: 'None', question_1: ['Nuts'] },
  ],
])('shows the questions of a form together, and returns the answers %j', async (answers, content) => {
  const events: RuntimeEvent[] = []
  const requests = createOpenRequests({ threadId: 't', cwd: () => '/' }, (told) => events.push(...told))
  const answered = requests.elicitation(asked)
  const { requestId, payload } = requests.items()[0]!.payload as { requestId: string; payload: object }
  expect(payload).toMatchObject({
    details: {
      userInputForm: {
        questions: [
          { question: 'Which bread?', options: [{ preview: '(Rye)' }, { preview: '(Spelt)' }] },
          { multiSelect: true },
        ],
      },
    },
  })
  requests.answer(requestId, { answers })
  expect(await answered).toEqual({ action: 'accept', content })
  expect(events.find(({ type }) => type === 'item.started')).toMatchObject({ itemType: 'question_answer' })
})

it('shows the full text of a single question from Claude, not only its header', () => {
  const field = { type: 'string', title: 'Bread', oneOf: ['Rye', 'Spelt'].map(choice) }
  const requests = createOpenRequests({ threadId: 't', cwd: () => '/' }, () => {})
  void requests.elicitation({
    ...asked,
    message: 'Which bread?',
    requestedSchema: { type: 'object', properties: { question_0: field, question_0_custom: ownWords } },
  } as unknown as CreateElicitationRequest)
  expect(requests.items()[0]!.payload).toMatchObject({
    payload: { details: { userInputForm: { questions: [{ header: 'Bread', question: 'Which bread?' }] } } },
  })
})

const allowOnce = { optionId: 'yes', name: 'Yes', kind: 'allow_once' }
const allowAlways = { optionId: 'always', name: 'Always', kind: 'allow_always' }

it.each([
  ['questions', { kind: 'other', name: 'AskUserQuestion' }, [allowOnce], 'needs_reply'],
  ['a permission request', { kind: 'other', name: 'mcp__forms__create' }, [allowOnce], 'needs_approval'],
  [
    'a permission request',
    { kind: 'other', _meta: { toolName: 'mcp__forms__create' } },
    [allowOnce],
    'needs_approval',
  ],
  [
    'a permission request',
    { kind: 'other', name: 'forms_create' },
    [allowOnce, allowAlways],
    'needs_approval',
  ],
  ['a permission request', { kind: 'edit' }, [allowOnce], 'needs_approval'],
])('shows a tool call that contains questions as %s: %j', (_name, call, options, status) => {
  const requests = createOpenRequests({ threadId: 't', cwd: () => '/' }, () => {})
  const toolCall = { toolCallId: 'call', ...call, rawInput: { questions: [{ question: 'Rye or spelt?' }] } }
  void requests.permission({ sessionId: 's', toolCall, options } as RequestPermissionRequest)
  expect(requests.status).toBe(status)
})
