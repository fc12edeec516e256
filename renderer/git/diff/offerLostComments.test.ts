/*
 * Follows one unfinished comment through offerLostComments: no offer while its file has changes, a
 * single one once it has none, withdrawal when changes return, and finally acceptance. The steps
 * share the stored comments and the open offers, so their order matters.
 */
import { expect, it } from 'vitest'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import { testProject } from '../../state/app/testStore.ts'
import { testChange, testStatus } from '../testStatus.ts'
import { offerLostComments } from './offerLostComments.ts'
import { keepTypedComment, readTypedComment } from './useTypedCommentStore.ts'

const review = { storeKey: 'p1', project: testProject('p1'), worktreePath: undefined }
const line = { path: 'bread.ts', staged: false, side: 'new', lineNumber: 3, lineText: 'oats' } as const

it('if a file with a half-written comment no longer has changes, offers to add the comment to the prompt', () => {
  type Offer = Parameters<Parameters<typeof attachToastQueue>[0]['add']>[0]
  const shown = new Map<string, Offer>()
  // Stands in for the toast queue. Its `close` calls `onClose`, as when a user dismisses the
  // toast, so the test notices if withdrawing an offer discards the comment.
  attachToastQueue({
    add: (offer) => (shown.set(String(shown.size), offer), String(shown.size - 1)),
    close(key) {
      shown.get(key)!.onClose!()
      shown.delete(key)
    },
  })
  const offer = (...changed: string[]) =>
    offerLostComments(review, testStatus({ unstaged: changed.map((path) => testChange(path)) }))

  keepTypedComment('p1', line, 'Why oats? ')
  keepTypedComment('p2', line, 'Of another project')
  offer('bread.ts')
  expect(shown.size).toBe(0)
  offer('rolls.ts')
  // A repeated status without the file must not add a second toast.
  offer()
  expect(shown.size).toBe(1)

  // The agent has changed the file again. Its diff can show the comment, so the toast must close.
  offer('bread.ts')
  expect(shown.size).toBe(0)
  expect(readTypedComment('p1', line)).toBe('Why oats? ')

  offer()
  const [[key, { content }]] = [...shown] as [[string, Offer]]
  content.actionProps!.onPress!()
  // Closing the toast is what clears the stored comment. The one under "p2" has to survive.
  shown.get(key)!.onClose!()
  expect(useComposerInputInboxStore.getState().drain('draft:p1')).toEqual([
    [{ kind: 'diff_comment', ...line, body: 'Why oats?' }],
  ])
  expect([readTypedComment('p1', line), readTypedComment('p2', line)]).toEqual([
    undefined,
    'Of another project',
  ])
})
