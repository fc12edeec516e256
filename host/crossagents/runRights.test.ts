/*
 * Checks the mode that a helper falls back to when the thread offers none to inherit. The expected
 * mode is listed second in each case, so taking the first would fail.
 */
import { expect, it } from 'vitest'
import { runRights } from './runRights.ts'

it.each([
  ['gets a mode that can edit files', false, ['ask', 'agent'], 'agent'],
  ['that may not edit gets a mode that only answers questions', true, ['agent', 'ask'], 'ask'],
  ['that may not edit gets a mode that asks before each edit', true, ['acceptEdits', 'default'], 'default'],
])('a helper %s', (_name, noEdits, ids, expected) => {
  const approvalPolicies = ids.map((id) => ({ id, label: id }))
  const member = { kind: 'cursor', capabilities: { approvalPolicies, bypassPermissions: undefined } }
  expect(runRights({}, undefined, member, noEdits).approvalPolicy).toBe(expected)
})
