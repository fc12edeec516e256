import { prSourceKey } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

/** Returns a function for use after an `await`: whether the key still belongs to the same pull request. */
export function usePrScopeCurrent(): () => boolean {
  const { prKey, prNumber, source } = usePrScope()
  const sourceKey = prSourceKey(source)
  return () => {
    const shown = useGitStatusStore.getState().prData[prKey]
    if (shown === null) return false
    return !shown || (shown.number === prNumber && prSourceKey(shown.source) === sourceKey)
  }
}
