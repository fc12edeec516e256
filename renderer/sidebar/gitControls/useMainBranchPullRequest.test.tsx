/*
 * Checks that the lookup of a project's pull request waits for its remote host and isn't repeated
 * after a reconnect. The test drives the real stores through a connecting, online, connecting,
 * online sequence and counts the calls to the mocked fetch.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServersState } from '../../remote/servers/types.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { fetchBranchPullRequest } from '../../state/git/pullRequests/pollPullRequests.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { useMainBranchPullRequest } from './useMainBranchPullRequest.ts'

vi.mock('../../state/git/pullRequests/pollPullRequests.ts', { spy: true })

const setHostStatus = (status: 'connecting' | 'online') =>
  remoteServers.setState({ runtime: { attic: { status } } } as unknown as RemoteServersState)

it('looks for a pull request once the host of a reloaded window is online', async () => {
  // Fails while the host is away, so a lookup that starts too early can't pass for a successful
  // one.
  vi.mocked(fetchBranchPullRequest).mockImplementation(async () => {
    if (remoteServers.getState().runtime.attic?.status !== 'online') throw new Error('Not connected')
    return null
  })
  useAppStore.setState({ projects: [{ ...testProject('shop'), remoteServerId: 'attic' }] })
  // Without an available GitHub and a known branch, the hook would never start a lookup.
  useGitStatusStore.setState({
    ghAvailable: { shop: true },
    statuses: { shop: { branch: 'prices' } as never },
  })
  setHostStatus('connecting')
  const { result, act } = await renderHook(() => useMainBranchPullRequest('shop'))
  // Leaves time for a lookup that shouldn't happen to show up before the check.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(result.current).toBe(false)
  await act(() => setHostStatus('online'))
  await expect.poll(() => result.current).toBe(true)
  // Reconnecting runs the effect again, but the branch is already confirmed.
  await act(() => setHostStatus('connecting'))
  await act(() => setHostStatus('online'))
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(fetchBranchPullRequest).toHaveBeenCalledOnce()
})
