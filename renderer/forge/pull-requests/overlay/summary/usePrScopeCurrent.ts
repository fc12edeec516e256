import { prSourceKey } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

/** Whether what the user acted on is still what the pull request's key stands for. */
export function usePrScopeCurrent(): () => boolean {
  const { prKey, prNumber, source } = usePrScope()
  const sourceKey = prSourceKey(source)
  return () => {
    const shown = useGitStatusStore.getState().prData[prKey]
    if (shown === null) return false
    return !shown || (shown.number === prNumber && prSourceKey(shown.source) === sourceKey)
  }
}
