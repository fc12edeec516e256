import { expect, it, vi } from 'vitest'
import type { PrSource } from '../../../../contracts/records/git/pullRequest.ts'
import { callHost } from '../../../../runtime/bridge.ts'
import { submitReview } from './submitReview.ts'

vi.mock('../../../../runtime/bridge.ts', { spy: true })

it.each([
  ['approve', 'forgeSubmitPrReviewDraft', { expectedHeadSha: 'a' }],
  ['comment', 'forgeSubmitPrReview', {}],
] as const)('sends "%s" for what was read', async (decision, procedure, expected) => {
  const call = vi
    .mocked(callHost)
    .mockReset()
    .mockResolvedValue(undefined as never)
  const source = { repository: 'team/shop', capabilities: { reviewDrafts: true } } as PrSource
  const on = { projectLocation: { kind: 'posix', path: '/shop' }, prNumber: 7 } as const
  await submitReview({ on, source, decision, body: 'Fine', drafts: [], headSha: 'a', earlier: [] })
  expect(call).toHaveBeenCalledExactlyOnceWith(procedure, expect.objectContaining(expected))
})
