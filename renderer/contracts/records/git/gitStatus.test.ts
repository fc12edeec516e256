import { expect, it } from 'vitest'
import { trackedRemoteOfBranch } from './gitStatus.ts'

it.each([
  ['main', 'origin/main', 'origin'],
  ['feature/x', 'team/fork/feature/x', 'team/fork'],
  ['work', 'origin/main', 'origin'],
])('the branch %s that tracks "%s" belongs to the remote %s', (branch, tracking, remote) => {
  expect(trackedRemoteOfBranch({ branch, tracking }, branch)).toBe(remote)
  expect(trackedRemoteOfBranch({ branch, tracking }, 'other')).toBeUndefined()
})

it.each([
  ['nothing', ''],
  ['a local branch', 'main'],
])('a branch that tracks %s belongs to no remote', (_name, tracking) => {
  expect(trackedRemoteOfBranch({ branch: 'main', tracking }, 'main')).toBeUndefined()
  expect(trackedRemoteOfBranch({ branch: 'main', tracking }, 'other')).toBeUndefined()
})
