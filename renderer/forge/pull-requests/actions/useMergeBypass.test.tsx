/*
 * Takes one hook instance through three merge states, because what matters is whether a stored
 * choice still applies after a rerender.
 */
import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { PrSummary } from '../../../contracts/records/git/pullRequest.ts'
import { summarizeMergeState } from './mergeState.ts'
import { useMergeBypass } from './useMergeBypass.ts'

it('merges as an administrator only if the rules block the merge and the user has agreed', async () => {
  const { result, rerender, act } = await renderHook(
    (mergeStateStatus = 'UNSTABLE') =>
      useMergeBypass(
        summarizeMergeState({ state: 'open', mergeStateStatus } as PrSummary, undefined, 'merge'),
      ),
    { initialProps: 'UNSTABLE' },
  )
  await act(() => result.current.setBypass(true))
  expect(result.current).toMatchObject({ bypass: true, asAdmin: false })
  // The choice is stored as the label it was made under. BLOCKED has another label than UNSTABLE,
  // so bypass turns false without a reset.
  await rerender('BLOCKED')
  expect(result.current).toMatchObject({ bypass: false, asAdmin: false })
  await act(() => result.current.setBypass(true))
  expect(result.current).toMatchObject({ bypass: true, asAdmin: true })
  // CLEAN shares its label with BLOCKED, so bypass stays true; asAdmin turns false because nothing
  // is blocked.
  await rerender('CLEAN')
  expect(result.current.asAdmin).toBe(false)
})
