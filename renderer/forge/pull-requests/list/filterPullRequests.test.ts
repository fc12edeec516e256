/*
 * Checks the search, the sort orders, the direct lookup and the removal of duplicates on small
 * made-up entries. The builders below fill in what a test doesn't care about, so each test names
 * only the fields that decide its result.
 */
import { describe, expect, it } from 'vitest'
import type { PrListSummary, PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import {
  dedupeProjectsByRepository,
  dedupePullRequestEntries,
  DEFAULT_PR_LIST_FILTERS,
  filterAndSortPullRequests,
  findPullRequestForQuery,
  type PrListEntry,
  type PrListSort,
} from './filterPullRequests.ts'

/**
 * A project given a `remoteServerId` counts as reached through another machine.
 */
const project = (id: string, remoteServerId?: string) => ({ id, name: id, remoteServerId }) as Project

/**
 * `fields.pr` is merged into the default pull request, which is then spread last, so a partial
 * `pr` can't replace the complete one.
 */
function entry(
  number: number,
  fields: Partial<Omit<PrListSummary, 'pr'>> & { pr?: Partial<PrSummary> } = {},
): PrListEntry {
  const pr = {
    number,
    title: `Number ${number}`,
    url: `https://github.com/team/shop/pull/${number}`,
    state: 'open',
    baseBranch: 'main',
    updatedAt: '2026-01-01',
    ...fields.pr,
  } as PrSummary
  const summary = {
    headBranch: 'b',
    repository: 'team/shop',
    additions: 0,
    deletions: 0,
    reviewRequested: false,
  }
  return { project: project('p'), summary: { ...summary, ...fields, pr } }
}

/**
 * Returns only the numbers, in display order. The default filters hide nothing, so the query and
 * the sort order alone decide.
 */
const shown = (entries: PrListEntry[], query: string, sort: PrListSort = 'updated') =>
  filterAndSortPullRequests(entries, {
    query,
    sort,
    filters: DEFAULT_PR_LIST_FILTERS,
    accountKey: () => 'me',
  }).map(({ summary }) => summary.pr.number)

describe('the search for pull requests', () => {
  // All three share a date and a repository, so ties fall through to the higher number first,
  // hence 3, 2, 1.
  const entries = [
    entry(1, { author: { login: 'Alice' }, labels: [{ name: 'Needs review' }], pr: { title: 'Fix totals' } }),
    entry(2, { author: { login: 'bob' }, labels: [{ name: 'needs review' }], pr: { title: 'Fix fonts' } }),
    entry(3, { author: { login: 'alice' }, pr: { title: 'Prefix codes', isDraft: true } }),
  ]
  // The first query leaves out 3, which is also by alice but has no label. `fix` finds 3 inside
  // "Prefix", and `is:open` is no known filter, so it is searched as plain text and finds nothing.
  // The address of 21 must not match 2, although it starts with the same characters.
  it.each([
    ['author:@alice label:"needs review" fix', [1]],
    ['fix', [3, 2, 1]],
    ['is:draft', [3]],
    ['is:open', []],
    ['"fix fonts"', [2]],
    ['#2', [2]],
    [' https://github.com/team/shop/pull/2/ ', [2]],
    ['https://github.com/team/shop/pull/2/files?w=1#diff-a', [2]],
    ['https://github.com/team/shop/pull/21/checks', []],
    ['', [3, 2, 1]],
  ])('for the text %j, finds the pull requests %j', (query, numbers) => {
    expect(shown(entries, query)).toEqual(numbers)
  })
})

it('sorts pull requests by how soon they can be merged, then by the last update', () => {
  // The ranks are 5, 4, 3, 1, 0 and 0. Entries 2 and 3 are CLEAN as well, but the conflict and the
  // failed check weigh more. Entry 6 beats 5 by its later update.
  const entries = [
    entry(1, { pr: { state: 'draft' } }),
    entry(2, { pr: { mergeStateStatus: 'CLEAN', mergeable: 'CONFLICTING' } }),
    entry(3, { pr: { checksStatus: 'FAILURE', mergeStateStatus: 'CLEAN' } }),
    entry(4, { pr: { checksStatus: 'PENDING' } }),
    entry(5, { pr: { mergeStateStatus: 'CLEAN' } }),
    entry(6, { pr: { mergeStateStatus: 'CLEAN', updatedAt: '2026-01-02' } }),
  ]
  expect(shown(entries, '', 'readiness')).toEqual([6, 5, 4, 3, 2, 1])
})

it('finds the pull request for a number or address, if only one matches', () => {
  const entries = [entry(7), entry(8), entry(8, { repository: 'team/other' })]
  expect(findPullRequestForQuery(' #7 ', entries)).toBe(entries[0])
  expect(findPullRequestForQuery('#8', entries)).toBe('ambiguous')
  expect(findPullRequestForQuery('https://GitHub.com/Team/Shop/pull/7/checks?tab=files#x', entries)).toBe(
    entries[0],
  )
  // Only http and https addresses are looked up.
  expect(findPullRequestForQuery('javascript:alert(1)', entries)).toBeUndefined()
})

it('lists a pull request once if it is reached through two machines', () => {
  // The remote project comes first on purpose, so the local one can't win by order alone.
  const [far, near] = [project('far', 'desktop'), project('near')]
  const source = { repository: 'team/shop', capabilities: {} }
  const both = [far, near].map((through) => ({ ...entry(1, { pr: { source } }), project: through }))
  expect(dedupePullRequestEntries(both, [far, near])).toEqual([both[1]])
  // A project without a known repository is kept, as it can't be compared with others.
  expect(
    dedupeProjectsByRepository([far, near, project('other')], ({ id }) => (id === 'other' ? null : 'shop')),
  ).toEqual([near, project('other')])
})
