import { expect, it } from 'vitest'
import { isPlanProposalCall } from './proposedPlan.ts'

it.each([
  ['waits for an answer', { status: 'running' }, true],
  ['was refused', { status: 'error', wasCancelled: true }, true],
  ['the agent failed to show', { status: 'error', result: 'Write the plan to its file first.' }, false],
])('knows a proposal by the plan that somebody has seen: one that %s', (_name, payload, isShown) => {
  expect(isPlanProposalCall({ name: 'ExitPlanMode', args: { plan: '1. Bake' }, ...payload })).toBe(isShown)
})
