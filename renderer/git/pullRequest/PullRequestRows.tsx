import { useState } from 'react'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { targetPrKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import type { Review } from '../reviewTarget.ts'
import { CreatePullRequestDialog } from './CreatePullRequestDialog.tsx'
import { CreatePullRequestRow } from './CreatePullRequestRow.tsx'
import { GithubPollingProblemBanner } from './GithubPollingProblemBanner.tsx'
import { isPushed, type NewPullRequest } from './newPullRequest.ts'
import { PrStatusRow } from './PrStatusRow.tsx'

type Props = { review: Review; status: GitStatusEntry; newPullRequest: NewPullRequest | undefined }

/** The branch's pull request with its checks, or the way to create one. */
export function PullRequestRows({ review, status, newPullRequest }: Props) {
  const { project, worktreePath } = review
  const prKey = targetPrKey(project.id, worktreePath)
  const branch = review.worktreeBranch ?? status.branch
  const hasForge = useGitStatusStore((state) => state.ghAvailable[project.id] === true)
  const hasPullRequest = useGitStatusStore((state) => Boolean(state.prData[prKey]))
  // The dialog's state is kept here, because a commit unmounts the row that opens the dialog, and must not
  // close the dialog.
  const [dialog, setDialog] = useState<{ wanted: NewPullRequest; isOpen: boolean }>()
  if (!hasForge || !status.hasRemote || !branch) return null
  return (
    <>
      <GithubPollingProblemBanner project={project} onRecovered={review.onRefresh} />
      {hasPullRequest && <PrStatusRow review={review} prKey={prKey} branch={branch} />}
      {newPullRequest && isPushed(status) && (
        <CreatePullRequestRow
          review={review}
          wanted={newPullRequest}
          onOpenDialog={() => setDialog({ wanted: newPullRequest, isOpen: true })}
        />
      )}
      {dialog && (
        <CreatePullRequestDialog
          review={review}
          wanted={newPullRequest ?? dialog.wanted}
          isOpen={dialog.isOpen}
          onClose={() => setDialog({ ...dialog, isOpen: false })}
        />
      )}
    </>
  )
}
