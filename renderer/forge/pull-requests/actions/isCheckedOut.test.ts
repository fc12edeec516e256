import { expect, it } from 'vitest'
import { isCheckedOut } from './isCheckedOut.ts'

const branches = ['main', 'mine'].map((name) => ({ name, current: false, commit: 'a' }))

it.each([
  ['the branch itself', { branch: 'fix', tracking: '' }, 'fix', true],
  ['the branch under another local name', { branch: 'mine', tracking: 'origin/fix' }, 'fix', true],
  ['a new branch that was created from it', { branch: 'mine', tracking: 'origin/main' }, 'main', false],
  ['another branch', { branch: 'main', tracking: 'origin/main' }, 'fix', false],
])('detects whether the branch of a pull request is checked out: %s ($3)', (_name, status, head, isThere) => {
  expect(isCheckedOut({ ...status, commit: 'a' }, { headBranch: head }, { branches })).toBe(isThere)
})

it.each([
  ['upstream/fix', true],
  ['origin/fix', false],
])(
  'counts a branch that tracks %s as checked out for a pull request from upstream/fix: %s',
  (tracking, isThere) => {
    const head = { headBranch: 'fix', headRemote: 'upstream' }
    expect(isCheckedOut({ branch: 'fix', commit: 'a', tracking }, head, { branches })).toBe(isThere)
  },
)
