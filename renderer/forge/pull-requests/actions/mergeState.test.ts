/*
 * Runs summarizeMergeState and parseActionsRunId on plain inputs. Each row of the first table
 * holds summary fields, the forge's capabilities and the part of the result that matters. No
 * details are passed, so the capabilities come from the summary's own source.
 */
import { expect, it } from 'vitest'
import type { PrCapabilities, PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { parseActionsRunId, summarizeMergeState } from './mergeState.ts'

const summary = (fields: Partial<PrSummary>, capabilities: PrCapabilities = {}) =>
  ({ state: 'open', source: { repository: 'team/shop', capabilities }, ...fields }) as PrSummary

// CONFLICTING turns BLOCKED into DIRTY internally, which rules out a bypass, while the reported
// mergeStateStatus stays BLOCKED. With adminMerge false, BEHIND can't be bypassed but UNSTABLE
// can.
it.each([
  [{ mergeStateStatus: 'CLEAN' }, {}, { isBlocked: false, blockReason: undefined, canBypass: false }],
  [
    { mergeStateStatus: 'BLOCKED', mergeable: 'CONFLICTING' },
    {},
    { isBlocked: true, canBypass: false, mergeStateStatus: 'BLOCKED' },
  ],
  [{ mergeStateStatus: 'BEHIND' }, {}, { isBehind: true, isBlocked: true, canBypass: true }],
  [{ mergeStateStatus: 'BEHIND' }, { adminMerge: false }, { isBlocked: true, canBypass: false }],
  [{ mergeStateStatus: 'UNSTABLE' }, { adminMerge: false }, { isBlocked: true, canBypass: true }],
  [{ mergeStateStatus: 'QUEUED' }, {}, { isBlocked: true, isSoftBlock: true, canBypass: false }],
  [{ mergeStateStatus: 'HAS_HOOKS' }, { adminMerge: false }, { isBlocked: false }],
  [
    { mergeStateStatus: 'CLEAN', reviewDecision: 'REVIEW_REQUIRED' },
    {},
    { isBlocked: true, isSoftBlock: true, blockReason: undefined },
  ],
  [
    { mergeStateStatus: 'BLOCKED', checksStatus: 'PENDING' },
    {},
    { isBlocked: true, isPendingChecksBlock: true },
  ],
  [{}, { mergeMethods: ['rebase'] as const }, { preferredMethod: 'rebase' }],
  [{}, { mergeMethods: [] }, { preferredMethod: 'merge' }],
])('summarizes the merge state %j (abilities of the forge: %j) as %j', (fields, capabilities, expected) => {
  // The stored method is merge. If the forge offers only rebase, the first offered method replaces
  // it; if the list is empty, merge stays.
  expect(
    summarizeMergeState(summary(fields, capabilities as PrCapabilities), undefined, 'merge'),
  ).toMatchObject(expected)
})

it.each([
  ['https://github.com/team/shop/actions/runs/123/job/9', 123],
  ['https://github.com/team/shop/actions/runs/123', 123],
])('the CI run at %s has the id %s', (address, id) => {
  expect(parseActionsRunId(address)).toBe(id)
})

// The id 0 isn't positive, and in 12abc neither a slash nor the end of the path follows the
// digits.
it.each([
  'https://github.com/team/shop/actions/runs/0',
  'https://github.com/team/shop/actions/runs/12abc',
  'actions/runs/12',
])('finds no CI run at %s', (address) => {
  expect(parseActionsRunId(address)).toBeNull()
})
