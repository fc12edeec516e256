import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import type { GitStatusEntry } from '../../contracts/records/git/gitStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { callHost } from '../../runtime/bridge.ts'
import type { Seen } from '../../runtime/connections/seenNow.ts'
import { beginStatusRead } from '../../state/git/beginStatusRead.ts'
import { rereadCheckouts } from '../rereadGitStatus.ts'
import { getTargetStatus, type Review, setTargetStatus, useTargetStatus } from '../reviewTarget.ts'
import { gitReviewPanelKey } from '../useGitReviewActionStore.ts'

export type GitReviewProps = {
  project: Project
  /** This property and the next three are only set for worktrees. */
  locationOverride?: ProjectLocation
  statusKey?: string
  worktreePath?: string
  worktreeBranch?: string | undefined
  /** Called after the worktree is merged, if the user wants it removed. */
  onMergeAndRemove?: ((seen: Seen) => void) | undefined
}

export type GitReviewState = ReturnType<typeof useGitReview>

const RETRY_MS = 5000

/** Reads the checkout's status whenever the review becomes visible, and returns a way to refresh it. */
export function useGitReview(props: GitReviewProps, isVisible: boolean) {
  const { project, statusKey, worktreePath } = props
  // Callers create a new location object on every render. Reuse the previous one if it is equal, to avoid
  // reading the status each time.
  const projectLocation = useShallow((location: ProjectLocation) => location)(
    props.locationOverride ?? project.location,
  )
  const [refreshesRunning, setRefreshesRunning] = useState(0)
  const [refreshKey, setRefreshKey] = useState(0)
  const [failedRead, setFailedRead] = useState<{ error: unknown; shown: GitStatusEntry | undefined }>()
  const storeKey = gitReviewPanelKey(project.id, statusKey)
  const isWorktree = statusKey !== undefined
  const status = useTargetStatus({ storeKey, isWorktree })
  // Prefer the branch in the status, because an agent may switch its worktree to another branch at any time.
  const worktreeBranch = (isWorktree && status?.branch) || props.worktreeBranch

  const readOnlyReason = useReadOnlyReason(project.remoteServerId)
  const review = useMemo((): Review => {
    const target = { project, projectLocation, storeKey, isWorktree, worktreePath, worktreeBranch }
    function onRefresh(): void {
      setRefreshesRunning((count) => count + 1)
      void rereadCheckouts(target, { fetchRemote: true }).then(() => {
        setRefreshesRunning((count) => count - 1)
        setRefreshKey((key) => key + 1)
      })
    }
    return { ...target, readOnlyReason, onRefresh }
  }, [project, projectLocation, storeKey, isWorktree, worktreePath, worktreeBranch, readOnlyReason])

  // After a failure, read the status again regularly, because no event reports when the problem is fixed.
  const [tries, setTries] = useState(0)
  useEffect(() => {
    if (!failedRead || !isVisible) return undefined
    const timer = setTimeout(() => setTries((count) => count + 1), RETRY_MS)
    return () => clearTimeout(timer)
  }, [failedRead, isVisible])

  useEffect(() => {
    if (!isVisible) return undefined
    let isWanted = true
    const isNewest = beginStatusRead()
    const key = { storeKey, isWorktree }
    callHost('getGitStatus', { projectLocation }).then(
      (status) => {
        if (!isWanted) return
        setFailedRead(undefined)
        if (isNewest(storeKey)) setTargetStatus(key, status)
      },
      (error: unknown) => isWanted && setFailedRead({ error, shown: getTargetStatus(key) }),
    )
    return () => void (isWanted = false)
  }, [isVisible, projectLocation, storeKey, isWorktree, refreshKey, tries])

  return {
    review,
    status,
    // The error is outdated once a newer status has arrived.
    readError: failedRead?.shown === status ? failedRead?.error : undefined,
    isRefreshing: refreshesRunning > 0,
    refreshKey,
  }
}
