/*
 * Pins down the order and grouping of the picker's rows, and which threads count as being on a
 * branch. Only ids are compared, so a header in the wrong place fails a test too.
 */
import { expect, it } from 'vitest'
import { testThread } from '../../state/app/testStore.ts'
import { listPickerBranches, threadsOnBranch } from './listPickerBranches.ts'

const local = (name: string) => ({ name, current: false, commit: '' })
const remote = (name: string, on = 'origin') => ({ ...local(name), isRemote: true, remote: on })
/**
 * `main` exists on origin and locally, with the remote one first, to show that the local one wins
 * regardless of input order.
 */
const list = {
  current: 'rye',
  defaultBranch: 'main',
  branches: [remote('main'), local('oat'), local('main'), local('rye'), remote('spelt', 'fork')],
}

// `gone` matches no branch and gets no row. ` ORIGIN/ma` is trimmed and lowercased, then matches
// local `main` because origin has that name too.
it.each([
  [[], '', 'header-local rye main oat header-remote spelt'],
  [['spelt', 'gone', 'oat'], '', 'header-pinned spelt oat header-local rye main'],
  [['oat'], ' ORIGIN/ma', 'header-local main'],
  [[], 'fork/', 'header-remote spelt'],
])('with the pinned branches %j, the search "%s" lists "%s"', (pinned, search, rows) => {
  expect(
    listPickerBranches(list, pinned, search)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(rows)
})

it("doesn't find a local branch as a branch of origin if it was never pushed there", () => {
  expect(listPickerBranches(list, [], 'origin/oat')).toEqual([])
})

it("finds a worktree's threads by its path, even if they began on another branch", () => {
  const threads = [
    testThread('switched', { worktreePath: '/w', worktreeBranch: 'oat' }),
    testThread('waiting', { worktreeBranch: 'oat' }),
    testThread('beside'),
  ]
  const on = (branch: string) =>
    threadsOnBranch(threads, branch, new Map([['rye', '/w']])).map(({ id }) => id)
  expect([on('rye'), on('oat')]).toEqual([['switched'], ['waiting']])
})
