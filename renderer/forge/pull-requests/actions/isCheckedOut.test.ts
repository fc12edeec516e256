/*
 * Checks which mixes of local branch, upstream and pull request head make isCheckedOut answer
 * true; no case passes a headSha, so names and upstreams decide.
 */
import { expect, it } from 'vitest'
import { isCheckedOut } from './isCheckedOut.ts'

/**
 * No local branch is called fix, so mine may stand for it. A local main does exist, so mine isn't
 * accepted for a head called main even though it tracks origin/main.
 */
const branches = ['main', 'mine'].map((name) => ({ name, current: false, commit: 'a' }))

it.each([
  ['its branch', { branch: 'fix', tracking: '' }],
  ['a local branch of another name that tracks its branch', { branch: 'mine', tracking: 'origin/fix' }],
])('a pull request counts as checked out if the current branch is %s', (_name, status) => {
  expect(isCheckedOut({ ...status, commit: 'a' }, { headBranch: 'fix' }, { branches })).toBe(true)
})

it.each([
  ['a new branch that was created from its branch', { branch: 'mine', tracking: 'origin/main' }, 'main'],
  ['another branch', { branch: 'main', tracking: 'origin/main' }, 'fix'],
])("a pull request doesn't count as checked out if the current branch is %s", (_name, status, head) => {
  expect(isCheckedOut({ ...status, commit: 'a' }, { headBranch: head }, { branches })).toBe(false)
})

it('a pull request from a fork counts as checked out only if the current branch tracks the branch there', () => {
  // The upstream origin/fix passes the test for the ending /fix; only the last comparison, with
  // upstream/fix, turns it down.
  const isThere = (tracking: string) =>
    isCheckedOut(
      { branch: 'fix', commit: 'a', tracking },
      { headBranch: 'fix', headRemote: 'upstream' },
      { branches },
    )
  expect([isThere('upstream/fix'), isThere('origin/fix')]).toEqual([true, false])
})
