import { join } from 'node:path'
import { RequestError, type ContentBlock } from '@agentclientprotocol/sdk/unstable'
import { drawPicture } from './drawPicture.ts'
import { listFiles, readAloud } from './projectWork.ts'
import { longSection, SOURCE_AFTER, SOURCE_BEFORE } from './samples.ts'
import { CONTEXT_SIZE } from './settings.ts'
import type { Turn } from './turn.ts'

/*
 * Turns in which the practice agent only demonstrates what a conversation can display. None of them changes
 * the project.
 */

export async function showImages(turn: Turn): Promise<void> {
  const screenshot = { content: [{ type: 'content' as const, content: drawPicture(960, 540, 210) }] }
  await turn.show({ title: 'Take a screenshot', kind: 'other', name: 'Screenshot' }, screenshot)
  await turn.say('That one came from a tool. These I drew myself:')
  for (const content of [drawPicture(640, 400, 20), drawPicture(400, 600, 140), drawPicture(480, 480, 280)]) {
    await turn.update({ sessionUpdate: 'agent_message_chunk', content })
  }
}

export async function showTools(turn: Turn): Promise<void> {
  const path = join(turn.cwd, 'src', 'retry.ts')
  const added = join(turn.cwd, 'src', 'wait.ts')
  const old = join(turn.cwd, 'src', 'oldRetry.ts')
  const edit = (file: string, oldText: string | null, newText: string) =>
    turn.show(
      { title: 'Edit', kind: 'edit', path: file },
      { content: [{ type: 'diff', path: file, oldText, newText }] },
    )
  await turn.say('One call of every kind. They are made up: nothing in your project changes.')
  await turn.show(
    { title: 'Search for retry', kind: 'search', name: 'Grep', input: { pattern: 'retry' } },
    { output: 'src/retry.ts:1\nsrc/pages/[id].tsx:14\nsrc/copy (1).ts:52' },
  )
  await turn.show(
    { title: 'Read src/retry.ts', kind: 'read', name: 'Read', path, input: { path } },
    { output: SOURCE_BEFORE },
  )
  await turn.show(
    { title: 'Search the web', kind: 'fetch', name: 'WebSearch', input: { query: 'exponential backoff' } },
    { output: '[Waiting longer each time](https://example.com/backoff)' },
  )
  await turn.show(
    {
      title: 'Fetch example.com',
      kind: 'fetch',
      name: 'WebFetch',
      input: { url: 'https://example.com/backoff' },
    },
    { output: 'Double the wait after each failure.' },
  )
  await turn.show(
    { title: 'Find issues', kind: 'other', name: 'mcp__tracker__find_issues', input: { text: 'retry' } },
    {
      output: { content: [{ type: 'text', text: '{"issues":[{"id":42,"title":"Retries come too fast"}]}' }] },
    },
  )
  await turn.say('Now the changes.')
  await edit(added, null, 'export const wait = (ms: number) => new Promise((done) => setTimeout(done, ms))\n')
  await edit(path, SOURCE_BEFORE, SOURCE_AFTER)
  await edit(path, SOURCE_AFTER, SOURCE_AFTER.replace('100 *', '250 *'))
  await turn.show({ title: 'Delete src/oldRetry.ts', kind: 'delete', path: old }, {})
  await showCommand(
    turn,
    'npm test -- "**/*.test.ts"',
    '\x1b[32m✓\x1b[0m retry.test.ts (4 tests)\n\nTests  4 passed\n',
    0,
  )
  await showCommand(
    turn,
    'npm run lint',
    "src/retry.ts:7:5  \x1b[31merror\x1b[0m  'error' is never used\n",
    1,
  )
  await turn.update({
    sessionUpdate: 'tool_call',
    toolCallId: 'missing-file',
    title: 'Read docs/retry.md',
    kind: 'read',
    status: 'failed',
    rawOutput: 'There is no such file.',
  })
  await turn.say('That was all of them.')
}

function showCommand(turn: Turn, command: string, output: string, exitCode: number, ms = 0): Promise<void> {
  return turn.show(
    { title: command, kind: 'execute', input: { command } },
    { output: { output, exitCode } },
    ms,
  )
}

const SURVEY_MS = 2000

export async function delegate(turn: Turn, rest: string): Promise<void> {
  const count = amount(rest, 1, 8)
  await turn.say(
    count === 1 ? 'I send a sub-agent to look around.' : `I send ${count} sub-agents to look around.`,
  )
  const surveys = Array.from({ length: count }, (_, index) => {
    const title = count === 1 ? 'Survey the project' : `Survey the project (${index + 1})`
    return turn.delegate(title, 'List the files, read the README and report.', async (helper) => {
      await helper.think('The list of files comes first.')
      await listFiles(helper)
      await helper.pause(SURVEY_MS * (index + 1))
      await readAloud(helper, 'README.md')
    })
  })
  await Promise.all(surveys)
  await turn.say('The survey is done. Open its row to see each step.')
}

const STEP_MS = 3000

export async function workSlowly(turn: Turn, rest: string): Promise<void> {
  const seconds = amount(rest, 30, 3600)
  const steps = ['Prepare', 'Take my time', 'Finish']
  const count = Math.ceil((seconds * 1000) / STEP_MS)
  const heard: string[] = (turn.session.heard = [])
  await turn.plan(steps, 1)
  await turn.say(`This takes ${seconds} seconds. Meanwhile you can queue a message, steer me or stop me.`)
  for (let step = 1; step <= count; step += 1) {
    await showCommand(
      turn,
      `echo step ${step} of ${count}`,
      `step ${step} of ${count}\n`,
      0,
      (seconds * 1000) / count,
    )
    await turn.reportUsage()
    while (heard.length > 0)
      await turn.say(`I heard you: “${heard.shift()}”. I'll go on with that in mind.\n\n`)
  }
  turn.session.heard = undefined
  await turn.plan(steps, steps.length)
  await turn.say('Finished at last.')
}

export async function writeAtLength(turn: Turn, rest: string): Promise<void> {
  const sections = amount(rest, 12, 2000)
  for (let number = 1; number <= sections; number += 1) await turn.say(longSection(number))
  await turn.say('That is the end of the long answer.')
}

/** Alternates messages and commands, so that clients don't fold rows into groups. */
export async function makeManyItems(turn: Turn, rest: string): Promise<void> {
  const count = amount(rest, 200, 50_000)
  for (let row = 1; row <= count; row += 1) {
    if (row % 2 === 0) await showCommand(turn, `echo ${row}`, `${row}\n`, 0)
    else {
      const text = `Row **${row}** of ${count}.${' Rows differ in height, as real ones do.'.repeat(row % 7)}`
      await turn.update({ sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } })
    }
  }
}

export async function fillContext(turn: Turn, rest: string): Promise<void> {
  const percent = amount(rest, 85, 100)
  turn.session.usedTokens = (CONTEXT_SIZE * percent) / 100
  await turn.say(`My context is ${percent} % full now. \`compact\` makes room.`)
}

export async function compact(turn: Turn): Promise<void> {
  await turn.show({ title: 'Compact the conversation', kind: 'other', name: 'Compaction' }, {}, 1000)
  turn.session.usedTokens = Math.round(turn.session.usedTokens / 10)
  await turn.say('There is room again.')
}

export function tellSettings(turn: Turn): Promise<void> {
  const { model, effort, mode } = turn.session
  const attachments = turn.prompt.flatMap(describeAttachment).join(', ') || 'none'
  return turn.say(`- Model: ${model}\n- Effort: ${effort}\n- Mode: ${mode}\n- Attachments: ${attachments}\n`)
}

function describeAttachment(part: ContentBlock): string[] {
  if (part.type === 'image') return [`${part.mimeType} (${Buffer.byteLength(part.data, 'base64')} bytes)`]
  return part.type === 'resource_link' ? [part.name] : []
}

export async function warn(turn: Turn): Promise<void> {
  const description = 'Real agents warn like this when a limit is near.'
  await turn.update({
    sessionUpdate: 'notice',
    severity: 'warning',
    title: 'This is a practice warning.',
    description,
  })
  await turn.say('The turn goes on after a warning.')
}

export async function fail(turn: Turn): Promise<void> {
  await turn.say('I am about to fail, as you asked.')
  throw new RequestError(-32603, 'This is a practice error. Send any message to go on.')
}

function amount(text: string, usual: number, most: number): number {
  return Math.min(most, Number(/^\d+/.exec(text)?.[0]) || usual)
}
