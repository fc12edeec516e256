import { expect, it } from 'vitest'
import { isPlanProposalCall } from './proposedPlan.ts'

it.each([
  ['waits for an answer', { status: 'running' }, true],
  ['was refused', { status: 'error', wasCancelled: true }, true],
  ['the agent failed to show', { status: 'error', result: 'Write the plan to its file first.' }, false],
])('detects whether the user has seen a proposed plan that %s: $2', (_name, payload, isShown) => {
  expect(isPlanProposalCall({ name: 'ExitPlanMode', args: { plan: '1. Bake' }, ...payload })).toBe(isShown)
})
