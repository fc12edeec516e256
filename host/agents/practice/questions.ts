import { randomUUID } from 'node:crypto'
import { PLAN } from './samples.ts'
import { configOptions } from './settings.ts'
import type { Turn } from './turn.ts'

/* Demonstrates each way in which an agent can ask the user something. */

export async function proposePlan(turn: Turn): Promise<void> {
  const call = { title: 'Ready to start?', kind: 'switch_mode' as const }
  const input = { plan: PLAN }
  const mode = await turn.call({ ...call, input }, async (toolCallId) => {
    const { optionId } = await turn.offer({ ...call, toolCallId, rawInput: input }, [
      { optionId: 'bypass', name: 'Yes, with full access', kind: 'allow_always' },
      { optionId: 'ask', name: 'Yes, and ask before each step', kind: 'allow_once' },
      { optionId: 'plan', name: 'No, keep planning', kind: 'reject_once' },
    ])
    return { result: optionId }
  })
  if (mode === 'plan') return turn.say('Tell me what should be different.')
  turn.session.mode = mode
  await turn.update({ sessionUpdate: 'config_option_update', configOptions: configOptions(turn.session) })
  await turn.say('The plan is approved. A real agent would begin now.')
}

const DATABASE = {
  header: 'Database',
  question: 'Which database should the service use?',
  options: [
    { label: 'SQLite', description: 'One file, nothing to run' },
    { label: 'PostgreSQL', description: 'For many writers at once' },
    { label: 'None yet' },
  ],
}

export function askOne(turn: Turn): Promise<void> {
  return askQuestions(turn, [DATABASE])
}

export function askSeveral(turn: Turn): Promise<void> {
  const checks = [{ label: 'Types' }, { label: 'Lint' }, { label: 'Tests' }]
  return askQuestions(turn, [
    DATABASE,
    { header: 'Checks', question: 'What should run before each commit?', multiSelect: true, options: checks },
    { header: 'Name', question: 'What is the service called?' },
    { header: 'Secret', question: 'Make up a password. I will only count its letters.', isSecret: true },
  ])
}

type Question = {
  header: string
  question: string
  isSecret?: boolean
  multiSelect?: boolean
  options?: object[]
}

async function askQuestions(turn: Turn, questions: readonly Question[]): Promise<void> {
  const call = { title: 'Ask user', kind: 'other' as const }
  const input = { questions }
  const answers = await turn.call({ ...call, name: 'AskUserQuestion', input }, async (toolCallId) => {
    const chosen = await turn.offer({ ...call, toolCallId, rawInput: input }, [
      { optionId: 'submit', name: 'Submit', kind: 'allow_once' },
      { optionId: 'cancel', name: 'Cancel', kind: 'reject_once' },
    ])
    return { result: chosen.answers }
  })
  if (!answers) return turn.say('You did not answer.')
  const lines = questions.map(({ header, isSecret }, index) => {
    const given = answers[index] ?? ''
    return `- ${header}: ${isSecret ? `${given.length} letters` : given}`
  })
  await turn.say(`You answered:\n\n${lines.join('\n')}\n`)
}

export async function askForChoice(turn: Turn): Promise<void> {
  const call = { title: 'Where should this go first?', kind: 'other' as const }
  const places = ['Staging', 'Production', 'Nowhere yet']
  const place = await turn.call({ ...call, name: 'AskUserQuestion' }, async (toolCallId) => {
    const options = places.map((name) => ({ optionId: name, name, kind: 'allow_once' as const }))
    return { result: (await turn.offer({ ...call, toolCallId, rawInput: {} }, options)).optionId }
  })
  await turn.say(`You chose: ${place}.`)
}

export async function askByForm(turn: Turn): Promise<void> {
  const { action, content } = await turn.elicit({
    mode: 'form',
    message: 'Describe the release',
    requestedSchema: {
      type: 'object',
      required: ['name', 'channel'],
      properties: {
        name: { type: 'string', title: 'Name', description: 'As it appears in the notes', minLength: 2 },
        channel: {
          type: 'string',
          title: 'Channel',
          oneOf: [
            { const: 'stable', title: 'Stable' },
            { const: 'beta', title: 'Beta' },
          ],
        },
        systems: {
          type: 'array',
          title: 'Systems',
          items: { type: 'string', enum: ['Linux', 'macOS', 'Windows'] },
        },
        share: { type: 'integer', title: 'Share of users', minimum: 1, maximum: 100, default: 10 },
        contact: { type: 'string', title: 'Contact', format: 'email' },
        announce: { type: 'boolean', title: 'Announce it' },
      },
    },
  })
  if (action !== 'accept') return turn.say('You did not fill it in.')
  const lines = Object.entries(content ?? {}).map(([key, value]) => `- ${key}: ${[value].flat().join(', ')}`)
  await turn.say(`You filled in:\n\n${lines.join('\n')}\n`)
}

export async function askToVisit(turn: Turn): Promise<void> {
  const { action } = await turn.elicit({
    mode: 'url',
    message: 'Open this page, then come back',
    url: 'https://example.com/',
    elicitationId: randomUUID(),
  })
  await turn.say(action === 'accept' ? 'Welcome back.' : 'You did not go there.')
}

export async function askInMessage(turn: Turn): Promise<void> {
  const options = ['Tabs', 'Spaces'].map((label) => ({ optionId: label, label }))
  const replyForm = {
    questions: [
      { question: 'How should I indent?', options },
      { question: 'Anything else that I should know?' },
    ],
  }
  const text =
    'Two things before I go on: how should I indent, and is there anything else that I should know?'
  await turn.update({
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'text', text },
    _meta: { replyForm },
  })
}
