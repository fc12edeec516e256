/*
 * Checks that the error toast from a failed move is closed once a second attempt for the same
 * thread succeeds.
 */
import { expect, it, vi } from 'vitest'
import { toast } from '../../frame/toast/toast.ts'
import { installBrowserClientRuntime } from '../../runtime/clientRuntime.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { moveThreadToNewWorktree } from './moveThreadToNewWorktree.ts'

it('closes the error about moving a thread once a retry succeeds', async () => {
  useAppStore.setState({ projects: [testProject('p1')], threads: [testThread('t1')] })
  // Only the first call rejects. Later calls fall back to the function that resolves to an empty
  // object.
  const moveThreadToWorktree = vi
    .fn(async () => ({}))
    .mockRejectedValueOnce(new Error('An agent is at work.'))
  globalThis.quorvane = { moveThreadToWorktree } as never
  installBrowserClientRuntime(globalThis.quorvane as never)
  // The returned string serves as the toast's id, which `close` must receive later.
  const danger = vi.spyOn(toast, 'danger').mockReturnValue('refusal')
  const close = vi.spyOn(toast, 'close')
  moveThreadToNewWorktree('t1', false)
  // The function returns nothing to await. The retry has to wait for the error, because a call
  // made while the first attempt holds the thread's lock is ignored.
  await vi.waitFor(() => expect(danger).toHaveBeenCalledOnce())
  moveThreadToNewWorktree('t1', false)
  await vi.waitFor(() => expect(close).toHaveBeenCalledWith('refusal'))
})
