import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { listedPrKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { usePrActions } from './usePrActions.ts'

vi.mock('../../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  callHost: async () => undefined,
}))

it('tells the threads of a worktree what was done from the list of all pull requests', async () => {
  const pr = { number: 7, state: 'open', url: 'https://forge.example/shop/7' } as PrSummary
  const prKey = listedPrKey('shop', 'fix', 7)
  const other = { ...pr, number: 8, url: 'https://forge.example/shop/8' }
  useGitStatusStore.setState({ prData: { [prKey]: pr, '/trees/fix': pr, '/trees/other': other } })
  const { result, act } = await renderHook(() =>
    usePrActions({
      projectLocation: { kind: 'posix', path: '/shop' },
      checkoutKey: 'shop',
      prKey,
      projectId: 'shop',
      onRefresh: () => undefined,
    }),
  )
  await act(() => result.current.handleClosePr())
  const { prData } = useGitStatusStore.getState()
  expect(prData).toMatchObject({ '/trees/fix': { state: 'closed' }, '/trees/other': { state: 'open' } })
})
