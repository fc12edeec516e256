import { afterEach, expect, it, vi } from 'vitest'
import { useAskedQuestion } from '../frame/controls/askToConfirm.ts'
import { testProject } from '../state/app/testStore.ts'
import { settled, showChat, startFakeHost, stopFakeHosts, threadOf } from '../threads/actions/testActions.ts'
import { worktreeReviewProps } from './worktreeReviewProps.ts'

afterEach(stopFakeHosts)

it.each([false, true])(
  'closes the review of a worktree whose agent works only with leave: %s',
  async (isAllowed) => {
    startFakeHost({ closeThread: () => undefined })
    showChat({ status: 'working', worktreePath: '/worktrees/a' })
    const close = vi.fn()
    worktreeReviewProps(testProject('p1'), '/worktrees/a', close).onRemove?.()
    await settled()
    expect(close).not.toHaveBeenCalled()

    useAskedQuestion.getState().asked?.answer(isAllowed)
    await settled()
    expect(close).toHaveBeenCalledTimes(isAllowed ? 1 : 0)
    expect(threadOf('t1')?.archived).toBe(isAllowed)
  },
)
