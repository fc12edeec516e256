import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { PrSource } from '../../../contracts/records/git/pullRequest.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useReviewHostOnline } from '../../../remote/browserClient/reviewOwner.ts'
import { pullRequestIsActive } from '../../../state/git/pullRequests/badgeState.ts'
import { checksOfHead, combineChecksStatus } from '../../../state/git/pullRequests/ciChecks.ts'
import { prSourceKey } from '../../../state/git/pullRequests/pullRequestApi.ts'
import { prDetailsKey } from '../../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'
import { loadPrContent, readPrDetails } from './loadPrContent.ts'
import { usePrDetails, usePrSummary } from './usePrSummary.ts'

const CHECKS_POLL_MS = 20_000

type Input = {
  projectId: string
  prKey: string
  prNumber: number
  location: ProjectLocation
  enabled: boolean
}

export type PrContentState = {
  /** The key of the details, files and diff in the git status store. */
  cacheKey: string
  /**
   * The key of the user's unsent comments. Includes the repository and account, so that they aren't sent to
   * another pull request.
   */
  draftKey: string
  source: PrSource | undefined
  headSha: string | undefined
  loading: boolean
  /** Whether an earlier version is shown because the host is unreachable. */
  cached: boolean
  loadError: string | null
  cacheMatchesSource: boolean
  contentReady: boolean
  reviewReady: boolean
  browserOnline: boolean
  reload: () => void
}

/** Which version of the pull request was loaded last, and whether that succeeded. */
type Loaded = {
  load: string
  request: string
  headSha: string | undefined
  isLoaded: boolean
  cached: boolean
  loadError: string | null
}

/** Loads the content of the open pull request, and again for each new commit. */
export function usePrContent({ projectId, prKey, prNumber, location, enabled }: Input): PrContentState {
  const summary = usePrSummary(prKey)
  const browserOnline = useReviewHostOnline()
  const cacheKey = prDetailsKey(projectId, prNumber)
  const details = usePrDetails(cacheKey)
  const detailsSource = details?.source
  const [reloads, setReloads] = useState(0)
  const [last, setLast] = useState<Loaded>()

  const { source, headSha, number: summaryNumber } = summary ?? {}
  const sourceKey = prSourceKey(source)
  const isNone = summary === null
  const request = JSON.stringify([enabled, cacheKey, sourceKey, summaryNumber, isNone])
  const load = JSON.stringify([request, headSha, browserOnline, reloads])
  const done = last?.load === load ? last : undefined

  useEffect(() => {
    if (!enabled) return undefined
    const { prData, prDetails, clearPrCache } = useGitStatusStore.getState()
    const shown = prData[prKey]
    const held = prDetails[cacheKey]
    const isForeign = held && prSourceKey(held.source) !== prSourceKey(shown?.source)
    if (shown === null || isForeign) clearPrCache(cacheKey)
    if (shown === null) return undefined

    let isWanted = true
    let failure: string | undefined
    const wanted = { projectId, prKey, prNumber, cacheKey, location, source: shown?.source, headSha }
    void loadPrContent(wanted, () => isWanted).then((outcome) => {
      if (!isWanted || !outcome) return
      setLast({ load, request, headSha, ...outcome, cached: outcome.isLoaded && outcome.cached })
      if (!outcome.isLoaded) failure = toast.danger(outcome.loadError)
    })
    return () => {
      isWanted = false
      // Close the error message of the last load, because the next load shows its own.
      if (failure) toast.close(failure)
    }
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `load` includes the other dependencies
  }, [load, prKey])

  // Poll while checks are running. The host doesn't report their progress, and the merge may be possible once
  // they end.
  const isAwaited =
    done?.isLoaded === true &&
    pullRequestIsActive(summary?.state) &&
    combineChecksStatus(checksOfHead(summary, details), summary?.checksStatus) === 'PENDING'
  const readOn = useEffectEvent((isWanted: () => boolean) => {
    if (document.hidden) return
    const wanted = { projectId, prKey, prNumber, cacheKey, location, source, headSha }
    ignoreFailure(readPrDetails(wanted, isWanted)) // The next poll may succeed.
  })
  useEffect(() => {
    if (!isAwaited) return undefined
    let isWanted = true
    const timer = setInterval(() => readOn(() => isWanted), CHECKS_POLL_MS)
    return () => {
      isWanted = false
      clearInterval(timer)
    }
  }, [isAwaited, load, prKey])

  const loading = enabled && !isNone && !done
  // Whether an earlier version is shown because the host is unreachable. If the connection is lost during a
  // load, the previous version also stays visible.
  const cached = (last?.request === request && last.cached) || (!browserOnline && details !== undefined)
  const contentReady = done?.isLoaded === true && summaryNumber === prNumber
  // Keep the review enabled during a reload of the same commit. A pull request with automation is reloaded
  // every 30 seconds, which must not disable a field while the user types.
  const isSameAsBefore = last?.request === request && last.headSha === headSha && last.isLoaded
  const isReadAgain = loading && isSameAsBefore && summaryNumber === prNumber
  return {
    cacheKey,
    draftKey: sourceKey ? `${cacheKey}@${sourceKey}` : cacheKey,
    source,
    headSha,
    loading,
    cached,
    loadError: done?.loadError ?? null,
    cacheMatchesSource: prSourceKey(detailsSource) === sourceKey,
    contentReady,
    reviewReady: (contentReady || isReadAgain) && browserOnline && !cached,
    browserOnline,
    reload: useCallback(() => setReloads((count) => count + 1), []),
  }
}
