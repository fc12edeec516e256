/*
 * Checks that a thread is placed only if it is current and its line is part of the diff, and that
 * the others are returned instead of dropped.
 */
import { expect, it } from 'vitest'
import type { PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { diffLineSets, placeLineComments } from './placeLineComments.ts'

it('shows a comment thread under its line, but not if it is outdated', () => {
  const thread = { path: 'a.ts', side: 'RIGHT', line: 2, isResolved: false, comments: [] } as const
  const [now, before, far]: PrReviewThread[] = [
    { ...thread, id: 'now', isOutdated: false, comments: [] },
    { ...thread, id: 'before', isOutdated: true, comments: [] },
    { ...thread, id: 'far', isOutdated: false, line: 90, comments: [] },
  ]
  const lines = diffLineSets('@@ -1,2 +1,2 @@\n a\n-b\n+c\n')
  const { placed, unplacedThreads } = placeLineComments(lines, [now!, before!, far!], [], [], {
    headSha: undefined,
    fingerprint: undefined,
  })
  expect(placed.newFile[2]?.data.threads).toEqual([now])
  expect(unplacedThreads).toEqual([before, far])
})
