/*
 * Gives actions on the forge a shared course: set the pending flag, do the work, then reload or
 * show the failure.
 */
import { useState } from 'react'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { forgePullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrScopeCurrent } from './usePrScopeCurrent.ts'

type On = { projectLocation: ReturnType<typeof usePrScope>['location']; prNumber: number }

/**
 * Runs an action that needs a forge account, then reloads the pull request. Returns whether the action
 * succeeded.
 */
export function usePrForgeAction() {
  const { scoped, location: projectLocation, prNumber, reload } = usePrScope()
  const isCurrent = usePrScopeCurrent()
  const [isPending, setPending] = useState(false)
  async function run(
    work: (api: ReturnType<typeof forgePullRequestApi>, on: On) => Promise<unknown>,
  ): Promise<boolean> {
    // Without a scope, nothing is sent and no failure is shown.
    if (!scoped) return false
    setPending(true)
    try {
      await work(forgePullRequestApi(scoped), { projectLocation, prNumber })
      // If the scope has changed meanwhile, the reload is skipped, but the result is still true
      // because the work succeeded.
      if (isCurrent()) reload()
      return true
    } catch (error) {
      if (isCurrent()) showFailure(error)
      return false
    } finally {
      // Runs after success and failure alike, so a failed action doesn't leave the controls
      // disabled.
      setPending(false)
    }
  }
  return { isPending, run }
}
