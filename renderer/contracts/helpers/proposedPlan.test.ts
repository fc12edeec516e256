/*
 * Checks when a plan call counts as proposed: an error rules it out unless the user caused it.
 */
import { expect, it } from 'vitest'
import { isPlanProposalCall } from './proposedPlan.ts'

it.each([
  ['a plan that waits for an answer counts as proposed', { status: 'running' }, true],
  ['a plan that the user refused counts as proposed', { status: 'error', wasCancelled: true }, true],
  [
    'a plan that the agent failed to show does not count as proposed',
    { status: 'error', result: 'Write the plan to its file first.' },
    false,
  ],
])('%s', (_name, payload, isProposed) => {
  // Each row's fields are added to a call with a valid name and plan, so only they decide the
  // result.
  expect(isPlanProposalCall({ name: 'ExitPlanMode', args: { plan: '1. Bake' }, ...payload })).toBe(isProposed)
})
