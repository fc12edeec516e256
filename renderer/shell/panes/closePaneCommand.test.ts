/*
 * Checks which refusals by the host are shown to the user when a pane is closed. Three threads
 * share a group, and the mocked host rejects the command with the error code of each case.
 */
import { expect, it, vi } from 'vitest'
import { toast } from '../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { closePaneCommand } from './closePaneCommand.ts'

/**
 * `vi.mock` is moved above the imports, so its factory can only use variables that are hoisted
 * too.
 */
const sendThreadCommand = vi.hoisted(() => vi.fn())
vi.mock('../../remote/adapters/hostAdapterFor.ts', () => ({
  hostAdapterFor: () => ({ hostId: 'a', pinThread: () => () => undefined, sendThreadCommand }),
}))

it.each([
  ['no error if the thread must stay in its experiment', 'experiment_owned', 0],
  ["an error if its thread can't be removed from the group for another reason", 'command_failed', 1],
])('closing a pane shows %s', async (_name, code, reports) => {
  const danger = vi.spyOn(toast, 'danger').mockClear()
  sendThreadCommand.mockRejectedValue(new RemoteRequestError('No.', 409, code))
  useAppStore.setState({
    threads: ['a', 'b', 'c'].map((id) => testThread(id, { groupId: 'g', groupName: 'Buns' })),
    view: { kind: 'thread', panes: ['a', 'b', 'c'], activeGroupId: 'g' },
  })
  closePaneCommand('a')
  // The rejection is handled after `closePaneCommand` returns. A timer lets the pending promise
  // callbacks run first.
  await new Promise((resolve) => setTimeout(resolve))
  expect(sendThreadCommand).toHaveBeenCalled()
  expect(danger).toHaveBeenCalledTimes(reports)
})
