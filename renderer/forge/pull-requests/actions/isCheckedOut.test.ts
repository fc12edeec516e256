import { expect, it } from 'vitest'
import { isCheckedOut } from './isCheckedOut.ts'

const branches = ['main', 'mine'].map((name) => ({ name, current: false, commit: 'a' }))

it.each([
  ['its branch', { branch: 'fix', tracking: '' }, 'fix', true],
  [
    'a local branch of another name that tracks its branch',
    { branch: 'mine', tracking: 'origin/fix' },
    'fix',
    true,
  ],
  [
    'a new branch that was created from its branch',
    { branch: 'mine', tracking: 'origin/main' },
    'main',
    false,
  ],
  ['another branch', { branch: 'main', tracking: 'origin/main' }, 'fix', false],
])('a pull request counts as checked out if the current branch is %s: $3', (_name, status, head, isThere) => {
  expect(isCheckedOut({ ...status, commit: 'a' }, { headBranch: head }, { branches })).toBe(isThere)
})

it.each([
  ['upstream/fix', true],
  ['origin/fix', false],
])(
  'a pull request from upstream/fix counts as checked out if the current branch tracks %s: %s',
  (tracking, isThere) => {
    const head = { headBranch: 'fix', headRemote: 'upstream' }
    expect(isCheckedOut({ branch: 'fix', commit: 'a', tracking }, head, { branches })).toBe(isThere)
  },
)
