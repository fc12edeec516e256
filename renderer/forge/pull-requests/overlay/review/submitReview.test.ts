/*
 * Checks which host procedure submitReview uses, and when hasArrivedWhole recognizes a sent
 * review. The first test replaces only the answer of callHost, so the code between submitReview
 * and the bridge really runs.
 */
import { expect, it, vi } from 'vitest'
import type { PrSource } from '../../../../contracts/records/git/pullRequest.ts'
import { callHost } from '../../../../runtime/bridge.ts'
import { hasArrivedWhole, submitReview } from './submitReview.ts'

vi.mock('../../../../runtime/bridge.ts', { spy: true })

// The source supports review drafts in both rows. Even without drafts, an approval then goes
// through the draft procedure with the commit, while a comment uses the plain one.
it.each([
  ['approve', 'forgeSubmitPrReviewDraft', { expectedHeadSha: 'a' }],
  ['comment', 'forgeSubmitPrReview', {}],
] as const)(
  "a review without line comments includes the commit's id only if it approves (decision: %s)",
  async (decision, procedure, expected) => {
    const call = vi
      .mocked(callHost)
      .mockReset()
      .mockResolvedValue(undefined as never)
    const source = { repository: 'team/shop', capabilities: { reviewDrafts: true } } as PrSource
    const on = { projectLocation: { kind: 'posix', path: '/shop' }, prNumber: 7 } as const
    await submitReview({ on, source, decision, body: 'Fine', drafts: [], headSha: 'a', earlier: [] })
    expect(call).toHaveBeenCalledExactlyOnceWith(procedure, expect.objectContaining(expected))
  },
)

it('if the response is lost, detects by the comments of a review whether it was submitted', () => {
  const draft = { id: '1', path: 'shop.ts', side: 'RIGHT', line: 4, body: 'Why?', headSha: 'a' } as const
  const sent = { decision: 'comment', body: '', drafts: [draft], earlier: [] } as const
  const reviews = [{ id: 'r', state: 'COMMENTED', body: '', author: { login: 'mia' } }]
  const thread = (body: string) => ({ path: 'shop.ts', comments: [{ body }] })
  // The review itself matches in both calls, so only the threads decide: "Done" alone lacks the
  // sent "Why?". Without a source, the author isn't compared.
  const hasArrived = (...texts: string[]) =>
    hasArrivedWhole(sent, { reviews, reviewThreads: texts.map(thread) } as never, undefined)
  expect(hasArrived('Done')).toBe(false)
  expect(hasArrived('Done', 'Why?')).toBe(true)
})
