/*
 * Renders usePrActions against the git status store while calls to the host are faked. The hook
 * finds its pull request in the store through prKey, so each test fills the store before it acts.
 * One test reads back what closing has written there, the other what findLeftOut concludes from
 * the faked checkout.
 */
import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { PrDetails, PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { branchPrKey, listedPrKey, mainBranchPrKey, prDetailsKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { usePrActions } from './usePrActions.ts'

vi.mock('../../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  // The checkout is on fix at commit b without an upstream, whereas the pull request in the merge
  // test ends at commit a.
  callHost: async (name: string) =>
    name === 'getGitStatus' ? { branch: 'fix', tracking: '', headSha: 'b', ahead: 0 } : undefined,
}))

const renderActions = (prKey: string) =>
  renderHook(() =>
    usePrActions({
      projectLocation: { kind: 'posix', path: '/shop' },
      checkoutKey: 'shop',
      prKey,
      projectId: 'shop',
      onRefresh: () => undefined,
    }),
  )

it('after a pull request is closed in the list, the threads of its worktree also show it as closed', async () => {
  const pr = { number: 7, state: 'open', url: 'https://forge.example/shop/7' } as PrSummary
  const prKey = listedPrKey('shop', 'fix', 7)
  const other = { ...pr, number: 8, url: 'https://forge.example/shop/8' }
  // Entries are matched by url, so closing through the listed key also changes /trees/fix, but not
  // /trees/other.
  useGitStatusStore.setState({ prData: { [prKey]: pr, '/trees/fix': pr, '/trees/other': other } })
  const { result, act } = await renderActions(prKey)
  await act(() => result.current.handleClosePr())
  const { prData } = useGitStatusStore.getState()
  expect(prData).toMatchObject({ '/trees/fix': { state: 'closed' }, '/trees/other': { state: 'open' } })
})

// The first two keys are among those that readCheckout derives from the checkout, so the branch
// name suffices. The listed key isn't, so isCheckedOut decides: there is no upstream and
// viewerDidAuthor is false, so the checkout is ignored.
it.each([
  ['the pull request of the checked-out branch, finds unpushed commits', mainBranchPrKey('shop'), 'commits'],
  ['a pull request from the list of branches, finds unpushed commits', branchPrKey('shop', 'fix'), 'commits'],
  [
    "a colleague's pull request, ignores unpushed commits on the user's branch of the same name",
    listedPrKey('shop', 'fix', 7),
    undefined,
  ],
])('before merging %s', async (_name, prKey, leftOut) => {
  const pr = { number: 7, state: 'open', headSha: 'a', viewerDidAuthor: false } as PrSummary
  const details = { headBranch: 'fix' } as PrDetails
  // The hook gets no branch option here, so it takes the head branch from these details.
  useGitStatusStore.setState({ prData: { [prKey]: pr }, prDetails: { [prDetailsKey('shop', 7)]: details } })
  const { result } = await renderActions(prKey)
  expect(await result.current.findLeftOut()).toBe(leftOut)
})
