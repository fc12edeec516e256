import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { BackgroundTask } from '../../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { ThreadConfig } from '../../../renderer/contracts/records/threads/threadConfig.ts'
import { addProject, startConversation } from '../../testing/startConversation.ts'
import { startTestHost, type TestHost } from '../../testing/startTestHost.ts'
import { PRACTICE_AGENT_KIND } from '../practiceAgent.ts'

let host: TestHost
let folder: string
let projectId: string
beforeAll(async () => {
  host = await startTestHost()
  folder = await mkdtemp(join(tmpdir(), 'quorvane-project-'))
  await writeFile(join(folder, 'README.md'), '# A small project\n')
  projectId = await addProject(host.client, folder)
})
afterAll(async () => {
  await host.stop()
  await rm(folder, { recursive: true })
})

const ask = (prompt: string, config: Partial<ThreadConfig> = {}) =>
  startConversation(host.client, {
    projectId,
    agentKind: PRACTICE_AGENT_KIND,
    config: { model: 'quick', ...config },
    prompt,
  })

it.each([
  ['settings', 'agent: - Model: quick\n- Effort: high\n- Mode: bypass\n- Attachments: none\n'],
  ['tools', 'web_search success: Search the web'],
  ['images', 'tool_call success: Take a screenshot'],
  ['/many 4', 'command success: echo 4 > 4\n'],
])('the practice agent answers "%s" with $1', async (prompt, line) => {
  const thread = await ask(prompt, { effort: 'high', approvalPolicy: 'bypass' })
  await thread.until('finished')
  expect(await thread.lines()).toContain(line)
  expect((await thread.history()).contextUsage).toMatchObject({ usedTokens: 12_000 })
})

// Users who have no other agent may ask the practice agent for real work, so it must explain what it is.
it.each([
  'Explain what this project does',
  'Error when I save a file',
  'Run the tests and mend what fails',
  'Fix the failing test in my project',
  'Add a test for the parser',
  'List the faults in this module',
])('the practice agent explains how to get a real agent when asked "%s"', async (prompt) => {
  const thread = await ask(prompt)
  await thread.until('finished')
  const lines = await thread.lines()
  expect(lines).toHaveLength(2)
  expect(lines[1]).toMatch(
    /^agent: I am the practice agent.*\n\nFor real work, install another agent or sign in to it in Settings, Agents\.$/,
  )
})

it.each([
  ['choice', 'tool_user_input', { optionId: 'Staging' }, 'You chose: Staging.'],
  ['form', 'permission', { action: 'accept', content: { name: 'Oak' } }, '- name: Oak'],
  ['link', 'permission', { action: 'decline' }, 'You did not go there.'],
  ['question', 'permission', { answers: { 0: 'SQLite' } }, '- Database: SQLite'],
])(
  `the practice agent asks the user with a "%s" request, and gets the answer`,
  async (prompt, requestType, response, heard) => {
    const thread = await ask(prompt)
    await thread.until('needs_reply')
    expect((await thread.request())?.payload.requestType).toBe(requestType)
    await thread.answer(response)
    await thread.until('finished')
    expect((await thread.lines()).at(-1)).toContain(heard)
  },
)

it("shows the user's answers in the timeline, but no secrets", async () => {
  const thread = await ask('questions')
  await thread.until('needs_reply')
  await thread.answer({ answers: { 0: 'SQLite', 1: ['Lint', 'Tests'], 2: 'Oak', 3: 'swordfish' } })
  await thread.until('finished')
  const { runtimeItems } = await thread.history()
  expect(runtimeItems.find(({ type }) => type === 'question_answer')?.payload.questions).toMatchObject([
    { selected: [{ label: 'SQLite' }] },
    { selected: [{ label: 'Lint' }, { label: 'Tests' }] },
    { selected: [], customAnswer: 'Oak' },
    { header: 'Secret' },
  ])
  expect(JSON.stringify(runtimeItems)).not.toContain('swordfish')
})

it('the practice agent leaves plan mode once the user has approved its plan', async () => {
  const thread = await ask('edit notes.md', { mode: 'plan' })
  await thread.until('needs_approval')
  expect((await thread.request())?.payload).toMatchObject({
    payload: { details: { toolName: 'ExitPlanMode' } },
  })
  await thread.answer({ optionId: 'ask' })
  await thread.until('finished')
  expect((await thread.history()).thread.config).toMatchObject({ mode: 'agent', approvalPolicy: 'ask' })
})

it("shows a sub-agent's output under its row, and marks it as cancelled after a stop", async () => {
  const steps = [
    { delegate: 'First', steps: [{ say: 'Found it' }] },
    { say: 'Good' },
    { delegate: 'Second', steps: [{ wait: 60_000 }] },
  ]
  const thread = await ask(`script ${JSON.stringify(steps)}`)
  await expect.poll(thread.lines).toContain('tool_call running: Second')
  await thread.post('interrupt')
  await thread.until('finished')
  const [, first, found, good, second] = (await thread.history()).runtimeItems
  expect(first?.payload).toMatchObject({
    isSubAgent: true,
    subAgentStatus: 'completed',
    args: { prompt: 'First' },
  })
  expect(found).toMatchObject({
    parentItemId: first?.id,
    state: 'completed',
    streams: { assistant_text: 'Found it' },
  })
  expect(good?.parentItemId).toBeUndefined()
  expect(second).toMatchObject({ state: 'completed', payload: { subAgentStatus: 'cancelled' } })
})

it('lets the user read the output of a background command and stop it', async () => {
  const { threadId, until } = await ask('background', { approvalPolicy: 'bypass' })
  await until('finished')
  const tasks = () => host.client.call<BackgroundTask[]>('readThreadBackgroundTasks', { threadId })
  const [{ outputAction, stopAction }] = (await tasks()) as [BackgroundTask]
  const act = (action: BackgroundTask['stopAction']) =>
    host.client.call<{ output: string }>('invokeThreadSessionAction', {
      threadId,
      actionId: action?.id,
      payload: action?.payload,
    })
  await expect.poll(async () => (await act(outputAction)).output).toContain('tick 1')
  await act(stopAction)
  await expect.poll(tasks).toEqual([])
})
