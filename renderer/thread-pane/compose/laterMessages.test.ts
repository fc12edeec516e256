/*
 * Checks when a message that follows an unconfirmed one is released or rejected. Fake timers drive
 * the one-second looks at the host, and the host's status in the store decides whether a look uses
 * up the waiting time. Each test has its own thread id, because the module keeps its pending
 * promises by thread.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { remoteServers } from '../../remote/servers/state.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { holdLaterMessages, requireEarlierArrived } from './laterMessages.ts'
import type { MessageFate } from './messageFate.ts'

afterEach(() => vi.useRealTimers())

function setHost(status: 'online' | 'offline') {
  remoteServers.setState({ runtime: { far: { status, projects: [], threads: [] } } })
}

it('holds a message back until it is known whether the previous one arrived, even while offline', async () => {
  vi.useFakeTimers()
  const thread = testThread('t1', { remoteServerId: 'far' })
  useAppStore.setState({ threads: [thread] })
  setHost('offline')
  let tell: (fate: MessageFate) => void = () => {}
  holdLaterMessages('t1', new Promise((resolve) => (tell = resolve)))
  const outcome = vi.fn()
  // Passing `outcome` twice records either a resolution or a rejection, so the check after a
  // minute proves that neither has happened.
  void requireEarlierArrived('t1', performance.now()).then(outcome, outcome)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(outcome).not.toHaveBeenCalled()
  setHost('online')
  tell('lost')
  await vi.advanceTimersByTimeAsync(0)
  expect(outcome).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ message: expect.stringContaining("wasn't sent either") as string }),
  )
})

it('sends a message after a while even if an online host never confirms the previous one', async () => {
  vi.useFakeTimers()
  useAppStore.setState({ threads: [testThread('t2', { remoteServerId: 'far' })] })
  setHost('online')
  holdLaterMessages('t2', new Promise(() => {}))
  const outcome = vi.fn()
  void requireEarlierArrived('t2', performance.now()).then(outcome)
  // Ten looks of 1000 ms use up the limit of 10,000 ms, which ends the wait although the promise
  // never settles.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(outcome).toHaveBeenCalledOnce()
})
