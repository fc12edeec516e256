/*
 * Checks `buildReviewerRows` with logins in different case and reviews that aren't in order of
 * time.
 */
import { expect, it } from 'vitest'
import type { PrReview } from '../../../../contracts/records/git/pullRequest.ts'
import { buildReviewerRows } from './reviewerRows.ts'

const review = (login: string, state: string, submittedAt = '2') =>
  ({ author: { login }, state, submittedAt }) as PrReview

it('lists each reviewer once, with their last decision, and leaves out the author', () => {
  // Grace's comment at '3' is later than the approval at '2', but a comment doesn't replace a
  // decision. Robin is left out as the author, despite the different case.
  const rows = buildReviewerRows(
    [{ id: '1', login: 'Grace' }],
    [
      review('grace', 'COMMENTED', '3'),
      review('grace', 'APPROVED', '2'),
      review('linus', 'CHANGES_REQUESTED', '1'),
      review('robin', 'COMMENTED'),
    ],
    'Robin',
  )
  expect(rows).toMatchObject([
    { login: 'Grace', requested: { id: '1' }, state: 'APPROVED' },
    { login: 'linus', state: 'CHANGES_REQUESTED' },
  ])
  expect(rows).toHaveLength(2)
})
