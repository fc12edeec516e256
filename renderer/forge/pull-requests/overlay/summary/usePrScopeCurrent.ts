import { prSourceKey } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

/**
 * Returns a function that checks, for example after an `await`, whether the same pull request is still shown.
 */
export function usePrScopeCurrent(): () => boolean {
  const { prKey, prNumber, source } = usePrScope()
  const sourceKey = prSourceKey(source)
  return () => {
    const shown = useGitStatusStore.getState().prData[prKey]
    if (shown === null) return false
    return !shown || (shown.number === prNumber && prSourceKey(shown.source) === sourceKey)
  }
}
