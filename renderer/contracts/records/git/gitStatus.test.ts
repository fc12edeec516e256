import { expect, it } from 'vitest'
import { trackedRemoteOfBranch } from './gitStatus.ts'

it.each([
  ['main', 'origin/main', 'origin'],
  ['feature/x', 'team/fork/feature/x', 'team/fork'],
  ['work', 'origin/main', 'origin'],
  ['main', '', undefined],
  ['main', 'main', undefined],
])('the branch %s that tracks "%s" belongs to the remote %s', (branch, tracking, remote) => {
  expect(trackedRemoteOfBranch({ branch, tracking }, branch)).toBe(remote)
  expect(trackedRemoteOfBranch({ branch, tracking }, 'other')).toBeUndefined()
})
