/*
 * Runs one unload pass over eight threads, of which seven have some reason to keep their agent,
 * and compares the close requests that reach a fake host with the expected ids. The same threads
 * are used with a limit of an hour and with none.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { TEST_NOW, testThread } from '../../../state/app/testStore.ts'
import { useThreadWindowsStore } from '../../../state/app/threadWindows.ts'
import { ports } from '../../ports.ts'
import { settled, startFakeHost, stopFakeHosts } from '../testActions.ts'
import { unloadStaleThreads } from './unloadStaleThreads.ts'

const initialSettings = useSharedSettingsStore.getState()
afterEach(() => {
  vi.restoreAllMocks()
  stopFakeHosts()
  useSharedSettingsStore.setState(initialSettings, true)
  useThreadWindowsStore.getState().setOwnWindowThreadIds([])
})

it.each([
  ['an hour, ends only agents that nobody needs', 60, ['stale']],
  ['zero, which means no limit, ends no agents', 0, []],
])('with an idle limit of %s', async (_case, staleThreadUnloadMinutes, ended) => {
  // The fake host reports this task for `serving` alone. That thread passes the check for idle
  // time, so its task is what keeps it open.
  const server = { taskId: '1', kind: 'command', category: 'command', description: 'npm start' }
  const host = startFakeHost({
    closeThread: () => undefined,
    readThreadBackgroundTasks: ({ threadId }) => (threadId === 'serving' ? [server] : []),
  })
  const sessionRef = { providerSessionId: 's', discoveredAt: '' }
  // With a limit of 60 minutes, the cut-off is one minute after `TEST_NOW`. `viewed` was seen a
  // minute before `now`, 59 minutes after the cut-off, so it counts as used.
  const now = Date.parse(TEST_NOW) + 61 * 60_000
  useSharedSettingsStore.setState({ staleThreadUnloadMinutes })
  const owner = {} as ReturnType<typeof ports.owningHostAdapter>
  vi.spyOn(ports, 'owningHostAdapter').mockImplementation((thread) =>
    thread?.id === 'of a host' ? owner : undefined,
  )
  useThreadWindowsStore.getState().setOwnWindowThreadIds(['window'])
  useAppStore.setState({
    threads: [
      ...['stale', 'serving', 'shown', 'window', 'viewed', 'of a host'].map((id) =>
        testThread(id, { sessionRef }),
      ),
      testThread('working', { sessionRef, status: 'working' }),
      testThread('no session'),
    ],
    view: { kind: 'thread', panes: ['shown'] },
    lastViewedAtByThreadId: { viewed: now - 60_000 },
  })
  unloadStaleThreads(now)
  // Closing starts after the host has answered about background tasks, so the calls aren't
  // complete when `unloadStaleThreads` returns.
  await settled()
  expect(host.called('closeThread')).toEqual(ended.map((threadId) => ({ threadId })))
})
