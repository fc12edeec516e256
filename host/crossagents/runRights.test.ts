import { expect, it } from 'vitest'
import { runRights } from './runRights.ts'

it.each([
  ['works where it asks first', false, ['ask', 'agent'], 'agent'],
  ['that may not edit works where it can only answer', true, ['agent', 'ask'], 'ask'],
  ['that may not edit asks first where it always can', true, ['acceptEdits', 'default'], 'default'],
])('a helper %s', (_name, noEdits, ids, expected) => {
  const approvalPolicies = ids.map((id) => ({ id, label: id }))
  const member = { kind: 'cursor', capabilities: { approvalPolicies, bypassPermissions: undefined } }
  expect(runRights({}, undefined, member, noEdits).approvalPolicy).toBe(expected)
})
