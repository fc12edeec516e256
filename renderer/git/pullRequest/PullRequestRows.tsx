import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import { targetPrKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import type { Review } from '../reviewTarget.ts'
import { GithubPollingProblemBanner } from './GithubPollingProblemBanner.tsx'
import { PrStatusRow } from './PrStatusRow.tsx'

type Props = { review: Review; status: GitStatusEntry }

/** The branch's pull request with its checks. */
export function PullRequestRows({ review, status }: Props) {
  const { project, worktreePath } = review
  const prKey = targetPrKey(project.id, worktreePath)
  const branch = review.worktreeBranch ?? status.branch
  const hasForge = useGitStatusStore((state) => state.ghAvailable[project.id] === true)
  const hasPullRequest = useGitStatusStore((state) => Boolean(state.prData[prKey]))
  if (!hasForge || !status.hasRemote || !branch) return null
  return (
    <>
      <GithubPollingProblemBanner project={project} onRecovered={review.onRefresh} />
      {hasPullRequest && <PrStatusRow review={review} prKey={prKey} branch={branch} />}
    </>
  )
}
