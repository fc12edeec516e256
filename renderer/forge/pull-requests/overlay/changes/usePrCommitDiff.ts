import { useEffect, useEffectEvent, useState } from 'react'
import { translateErrorMessage } from '../../../../frame/text/describeError.ts'
import { forgePullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

export type CommitDiffState =
  | { status: 'idle' }
  | { status: 'loading' }
  | { status: 'ready'; diff: string }
  | { status: 'error'; message: string }

/** What one commit changed, once it is asked for. Each commit is read once while the tab is open. */
export function usePrCommitDiff(commit: string | undefined): { state: CommitDiffState; retry: () => void } {
  const { scoped, location, prNumber, cacheKey, headSha = '' } = usePrScope()
  const [diffs, setDiffs] = useState<ReadonlyMap<string, string>>(new Map())
  const [failure, setFailure] = useState<{ key: string; message: string }>()
  const key = commit && scoped?.capabilities.commitDiffs ? `${cacheKey}:${headSha}:${commit}` : undefined
  const diff = key === undefined ? undefined : diffs.get(key)
  const isDue = key !== undefined && diff === undefined && failure?.key !== key

  const load = useEffectEvent(() =>
    forgePullRequestApi(scoped!).commitDiff({ projectLocation: location, prNumber, commit: commit! }),
  )
  useEffect(() => {
    if (!isDue) return undefined
    let isWanted = true
    load().then(
      (answer) => isWanted && setDiffs((held) => new Map([...held, [key!, answer.diff]])),
      (error: unknown) => isWanted && setFailure({ key: key!, message: translateErrorMessage(error) }),
    )
    return () => void (isWanted = false)
  }, [isDue, key])

  const retry = () => setFailure(undefined)
  if (key === undefined) return { state: { status: 'idle' }, retry }
  if (diff !== undefined) return { state: { status: 'ready', diff }, retry }
  if (failure?.key === key) return { state: { status: 'error', message: failure.message }, retry }
  return { state: { status: 'loading' }, retry }
}
