import { readFileSync } from 'node:fs'
import type { RequestPermissionRequest, SessionNotification } from '@agentclientprotocol/sdk/unstable'
import { expect, it } from 'vitest'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createHistories } from '../history/histories.ts'
import { openStore } from '../store/openStore.ts'
import { toLine } from '../testing/readHistory.ts'
import { createUpdateMapper } from './updateMapper.ts'

/* Replays what real agents have sent. `RECORD=1 npm run test:agents` records it again. */

function replay(recording: string): HostRuntimeItem[] {
  const mapper = createUpdateMapper('t')
  const lines = readFileSync(new URL(`recordings/${recording}.jsonl`, import.meta.url), 'utf8')
    .trim()
    .split('\n')
  const events = lines.flatMap((line) => {
    const sent = JSON.parse(line) as SessionNotification | RequestPermissionRequest
    return 'update' in sent
      ? mapper.map(sent.update, sent.sessionId)
      : mapper.mapQuestion(sent.toolCall, sent.sessionId)
  })
  const histories = createHistories(openStore(':memory:'))
  histories.apply('t', [...events, ...mapper.endTurn({ kind: 'completed' })])
  return [...histories.items.backwards('t')].map(({ item }) => item).reverse()
}

const childSteps = [
  expect.stringMatching(/^command success: echo from the child > .*from the child/s),
  'agent: Done with child.',
]

it.each([
  ['claude', childSteps],
  ['codex', childSteps],
  ['copilot', childSteps],
  ['qwen', childSteps],
  ['opencode', []],
])('shows the steps of a sub-agent of %s under its row', (kind, steps) => {
  const items = replay(`${kind}SubAgent`)
  const [row, ...own] = items.filter(({ parentItemId }) => !parentItemId)
  expect(row?.payload).toMatchObject({
    isSubAgent: true,
    subAgentStatus: 'completed',
    args: { prompt: 'cue-child' },
  })
  expect(own.map(({ type }) => type)).toEqual(['assistant_message'])
  expect(items.filter(({ parentItemId }) => parentItemId === row?.id).map(toLine)).toEqual(steps)
})

it.each(['claude', 'codex', 'copilot', 'gemini', 'opencode', 'qwen'])(
  'shows a command of %s with its output',
  (kind) => {
    expect(replay(`${kind}Command`).map(toLine)).toEqual([
      expect.stringMatching(/^command success: touch ran && expr 40 \+ 2 > .*42/s),
      'agent: Done with run.',
    ])
  },
)

it.each(['claude', 'codex', 'copilot', 'gemini', 'opencode', 'qwen'])(
  'shows that a command of %s failed, with only the output of the command itself',
  (kind) => {
    const [command] = replay(`${kind}Failure`)
    expect(command?.streams.command_output?.trim()).toBe('out\nerr')
    // Gemini doesn't report the exit code.
    if (kind !== 'gemini') expect(command?.payload).toMatchObject({ status: 'error', exitCode: 3 })
  },
)

it('stores the id, folder and summary of a Claude workflow', () => {
  const [call] = replay('claudeWorkflow')
  expect(call?.payload).toMatchObject({
    name: 'Workflow',
    status: 'success',
    workflow: {
      runId: expect.stringMatching(/^wf_/),
      transcriptDir: expect.stringMatching(/subagents\/workflows\/wf_/),
      summary: 'Review the change',
    },
  })
  expect(call?.payload.result).toBeUndefined()
})
