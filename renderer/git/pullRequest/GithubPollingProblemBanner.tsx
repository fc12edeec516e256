import { RotateCw, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import type { Project } from '../../contracts/records/projects/project.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { useCoarseInput } from '../../runtime/values/viewport.ts'
import { pollProjectPullRequests } from '../../state/git/pullRequests/pollPullRequests.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'

/** Says why pull requests are no longer updated, and lets the user retry. */
export function GithubPollingProblemBanner({
  project,
  onRecovered,
}: {
  project: Project
  onRecovered: () => void
}) {
  const problem = useGitStatusStore((state) => state.githubPollingProblems[project.id])
  const [isRetrying, setRetrying] = useState(false)
  // Touch screens have no hover for a tooltip, so the reason is always visible there.
  const isTouch = useCoarseInput()
  if (!problem) return null
  const host = problem.executionHost
  const headline = t("Pull requests aren't up to date")
  const reason =
    problem.kind === 'authentication'
      ? host
        ? t('Nobody is signed in to GitHub on {host}. Run gh auth login there.', { host })
        : t('Nobody is signed in to GitHub on the host. Run gh auth login there.')
      : host
        ? t("GitHub isn't responding to {host} right now.", { host })
        : t("GitHub isn't responding right now.")

  async function retry(): Promise<void> {
    setRetrying(true)
    try {
      const request = { projectLocation: project.location, retry: true }
      if ((await pollProjectPullRequests(request, project.id)).status === 'ready') onRecovered()
    } catch (error) {
      showFailure(error)
    } finally {
      setRetrying(false)
    }
  }
  return (
    <div
      role="status"
      data-testid="github-polling-problem"
      className="flex items-center gap-2 rounded-md bg-warning-soft px-2 text-xs text-warning"
    >
      <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
      {isTouch ? (
        <p className="min-w-0 flex-1 py-1.5 wrap-anywhere">
          {headline}
          <span className="block">{reason}</span>
        </p>
      ) : (
        <Tooltip content={`${headline}. ${reason}`} delay={300}>
          <span role="note" tabIndex={0} className="min-w-0 flex-1 truncate">
            {headline}
          </span>
        </Tooltip>
      )}
      <IconButton size="sm" label={t('Try again')} isPending={isRetrying} onPress={() => void retry()}>
        <RotateCw />
      </IconButton>
    </div>
  )
}
