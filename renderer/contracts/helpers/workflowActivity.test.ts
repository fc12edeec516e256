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
  [{}, undefined],
  [{ durationMs: 9 }, undefined],
  [{ startTime: 0 }, 0],
  [{ startTime: 5, durationMs: 100 }, 105],
  [{ startTime: 5, phases: [{ title: 'p', agents: [agent({ queuedAt: 7 })] }] }, 7],
  [{ unphasedAgents: [agent({ startedAt: 8, lastProgressAt: 9 })] }, 9],
])('the latest activity of the workflow run %j is at %j', (run, at) => {
  expect(latestWorkflowActivityAt({ phases: [], unphasedAgents: [], ...run })).toBe(at)
})
