/*
 * Tests how the state of a pull request and its checks are reduced to a single badge, and how
 * check lists are summed up. Checks come from two sources, the detailed list and an overall
 * status, and the later tests settle which one wins.
 */
import { expect, it } from 'vitest'
import type { PrDetails } from '../../../contracts/records/git/pullRequest.ts'
import { pullRequestBadgeState } from './badgeState.ts'
import { checksOfHead, combineChecksStatus, summarizeCiChecks } from './ciChecks.ts'

const checks = (...states: string[]) => states.map((state) => ({ state, conclusion: '' }))

// The rows fix the precedence: merged hides failed checks, while conflicts, being behind and being
// queued outrank the checks. Failed checks in turn outrank a missing review.
it.each([
  ['merged', 'FAILURE', {}, 'merged'],
  ['open', 'PENDING', { mergeStateStatus: 'BLOCKED' }, 'checks-pending'],
  ['open', 'PENDING', { mergeable: 'CONFLICTING' }, 'blocked'],
  ['open', 'SUCCESS', { mergeStateStatus: 'BLOCKED', reviewDecision: 'REVIEW_REQUIRED' }, 'awaiting-review'],
  ['open', 'FAILURE', { mergeStateStatus: 'BLOCKED', reviewDecision: 'REVIEW_REQUIRED' }, 'checks-failed'],
  ['open', 'FAILURE', { mergeStateStatus: 'BEHIND' }, 'behind'],
  ['open', 'PENDING', { mergeStateStatus: 'QUEUED' }, 'queued'],
  ['open', 'SUCCESS', {}, 'checks-passed'],
])(
  'shows a pull request with the state %s, the checks %s and the fields %j as %s',
  (state, checksStatus, fields, shown) => {
    expect(pullRequestBadgeState(state, checksStatus, fields)).toBe(shown)
  },
)

it('shows a pull request without checks as open', () => {
  expect(pullRequestBadgeState('open', undefined, {})).toBe('open')
})

// Skipped checks don't count towards progress: of success, queued and skipped, one of two relevant
// checks is done, which gives 0.5. A failure decides the tone even while another check is running.
it.each([
  [[], { progress: null, tone: 'neutral' }],
  [['SKIPPED', 'SKIPPED'], { relevantTotal: 0, progress: 1, tone: 'success' }],
  [['SUCCESS', 'queued', 'SKIPPED'], { passed: 1, active: 1, progress: 0.5, tone: 'warning' }],
  [['CANCELLED', 'IN_PROGRESS'], { failed: 1, tone: 'danger' }],
])('sums up the checks %j as %j', (states, summary) => {
  expect(summarizeCiChecks(checks(...states))).toMatchObject(summary)
})

it('shows the new checks after a push even if those of the previous commit succeeded', () => {
  expect(combineChecksStatus(checks('SUCCESS'), 'PENDING')).toBe('PENDING')
  expect(combineChecksStatus(checks('SUCCESS', 'FAILURE'), 'SUCCESS')).toBe('FAILURE')
})

it('ignores the checks of a commit that is no longer the latest', () => {
  // The list belongs to commit `a`. For head `b` it is ignored, which leaves the overall
  // `FAILURE`.
  const details = { checks: checks('SUCCESS'), commits: [{ oid: 'a' }] } as PrDetails
  const shown = (headSha: string) => combineChecksStatus(checksOfHead({ headSha }, details), 'FAILURE')
  expect([shown('a'), shown('b')]).toEqual(['SUCCESS', 'FAILURE'])
})
