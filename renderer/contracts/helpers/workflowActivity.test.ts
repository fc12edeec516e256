/*
 * Checks which of a workflow run's known times counts as its latest activity, from no times at all
 * to those of agents inside and outside phases.
 */
import { expect, it } from 'vitest'
import type { WorkflowRunAgent } from '../records/threads/workflowRun.ts'
import { latestWorkflowActivityAt } from './workflowActivity.ts'

const agent = (times: Partial<WorkflowRunAgent>): WorkflowRunAgent => ({
  agentId: 'a',
  label: 'A',
  state: 'done',
  ...times,
})

it.each([
  ['unknown without any times', {}, undefined],
  ['unknown if only its duration is known', { durationMs: 9 }, undefined],
  ['its start', { startTime: 0 }, 0],
  ['its end', { startTime: 5, durationMs: 100 }, 105],
  [
    'the time when its last agent was queued',
    { startTime: 5, phases: [{ title: 'p', agents: [agent({ queuedAt: 7 })] }] },
    7,
  ],
  [
    'the latest progress of an agent outside its phases',
    { unphasedAgents: [agent({ startedAt: 8, lastProgressAt: 9 })] },
    9,
  ],
])('the latest activity of a workflow run is %s', (_name, run, at) => {
  // Each case lists just the fields it is about and overrides the empty lists where needed. `toBe`
  // keeps a start of 0 apart from undefined.
  expect(latestWorkflowActivityAt({ phases: [], unphasedAgents: [], ...run })).toBe(at)
})
