import { afterEach, expect, it, vi } from 'vitest'
import { useAskedQuestion } from '../frame/controls/askToConfirm.ts'
import { attachToastQueue } from '../frame/toast/toast.ts'
import { useAppStore } from '../state/app/store.ts'
import { testProject, testThread } from '../state/app/testStore.ts'
import { settled, showChat, startFakeHost, stopFakeHosts, threadOf } from '../threads/actions/testActions.ts'
import { worktreeReviewProps } from './worktreeReviewProps.ts'

afterEach(stopFakeHosts)

it.each([false, true])(
  'archives the threads of a worktree with a working agent only if the user agrees (agrees: %s)',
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

it('undo restores only the threads that were archived with the worktree', async () => {
  startFakeHost({ closeThread: () => undefined })
  showChat({ status: 'idle', worktreePath: '/worktrees/a' })
  const archivedBefore = testThread('t2', { worktreePath: '/worktrees/a', archived: true })
  useAppStore.setState(({ threads }) => ({ threads: [...threads, archivedBefore] }))
  const add = vi.fn<Parameters<typeof attachToastQueue>[0]['add']>(() => 'key')
  attachToastQueue({ add, close: () => undefined })
  worktreeReviewProps(testProject('p1'), '/worktrees/a', vi.fn()).onRemove?.()
  await settled()
  expect(threadOf('t1')?.archived).toBe(true)

  add.mock.lastCall?.[0].content.actionProps?.onPress?.()
  await settled()
  expect([threadOf('t1')?.archived, threadOf('t2')?.archived]).toEqual([false, true])
})
