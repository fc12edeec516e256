/*
 * Turns the loading of one commit's diff into a single state for the view. The scope tells whether
 * the forge supports this, and the key ties an answer to the pull request, its head and the
 * commit.
 */
import { useState } from 'react'
import { translateErrorMessage } from '../../../../frame/text/describeError.ts'
import { createSharedAnswers } from '../../../../frame/util/sharedAnswers.ts'
import { useLoaded } from '../../../../frame/util/useLoaded.ts'
import { forgePullRequestApi } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

export type CommitDiffState =
  | { status: 'idle' }
  | { status: 'loading' }
  | { status: 'ready'; diff: string }
  | { status: 'error'; message: string }

/** Loads the changes of one commit on demand. Each commit is read once while the tab is open. */
export function usePrCommitDiff(commit: string | undefined): { state: CommitDiffState; retry: () => void } {
  const { scoped, location, prNumber, cacheKey, headSha = '' } = usePrScope()
  // Created once per mounted component, so going back to an earlier commit can reuse its answer.
  const [shared] = useState(() => createSharedAnswers<string>({ freshMs: Infinity }))
  const isAsked = commit !== undefined && scoped?.capabilities.commitDiffs === true
  const {
    value: diff,
    error,
    isLoading,
    reload,
  } = useLoaded(
    isAsked && [cacheKey, headSha, commit],
    async () => {
      // The assertions here rely on `isAsked`, which requires both a commit and a scope.
      const payload = { projectLocation: location, prNumber, commit: commit! }
      return (await forgePullRequestApi(scoped!).commitDiff(payload)).diff
    },
    { shared },
  )

  const retry = () => void reload()
  if (!isAsked) return { state: { status: 'idle' }, retry }
  // Compares with undefined, because an empty diff is a valid answer.
  if (diff !== undefined) return { state: { status: 'ready', diff }, retry }
  // During a retry, this shows loading instead of the previous error.
  if (error === undefined || isLoading) return { state: { status: 'loading' }, retry }
  return { state: { status: 'error', message: translateErrorMessage(error) }, retry }
}
