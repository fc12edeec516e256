import type { PrDetails, PrReviewThread, PrSource } from '../../../contracts/records/git/pullRequest.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import {
  PrReviewSnapshotSchema,
  readReviewCache,
  writeReviewCache,
} from '../../../remote/browserClient/reviewCache.ts'
import { reviewOwner } from '../../../remote/browserClient/reviewOwner.ts'
import { isTransientHostError, RemoteRequestError } from '../../../runtime/client/errors.ts'
import { prSourceKey, pullRequestApi } from '../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../state/git/useGitStatusStore.ts'

export type PrContentRequest = {
  projectId: string
  prKey: string
  prNumber: number
  cacheKey: string
  location: ProjectLocation
  source: PrSource | undefined
  headSha: string | undefined
}

export type PrContentOutcome =
  /**
   * `loadError` says why the diff is missing, or is null if everything was loaded. `cached` means that the
   * host is unreachable, so an earlier version is shown.
   */
  { isLoaded: true; cached: boolean; loadError: string | null } | { isLoaded: false; loadError: string }

const store = useGitStatusStore.getState

/**
 * Loads a pull request into the git status store. As soon as the store contains another pull request,
 * repository or commit under this key, writes nothing more and returns undefined.
 */
export async function loadPrContent(
  request: PrContentRequest,
  isWanted: () => boolean,
): Promise<PrContentOutcome | undefined> {
  const { cacheKey, source, location: projectLocation, prNumber } = request
  const isCurrent = () => isWanted() && isStillShown(request)
  if (!isCurrent()) return undefined
  const owner = reviewOwner()
  const offlineKey = owner?.canRead ? offlineKeyOf(request, owner.key) : undefined
  const isSameOwner = () => reviewOwner()?.key === owner?.key

  const api = pullRequestApi(source)
  const payload = { projectLocation, prNumber }
  // Forges may refuse very large diffs. The user can still comment and merge then, so this must not fail the
  // load.
  const changes = Promise.all([
    api.files(payload).then(({ files }) => isCurrent() && store().setPrFiles(cacheKey, files)),
    api.diff(payload).then(({ diff }) => isCurrent() && store().setPrDiff(cacheKey, diff)),
  ]).then(
    () => undefined,
    (error: unknown) => ({ error }),
  )
  try {
    await readPrDetails(request, isWanted)
    const failed = await changes
    if (failed && isAway(failed.error)) throw failed.error
    if (!isCurrent()) return undefined
    if (offlineKey && isSameOwner() && !failed) keepOffline(request, offlineKey)
    return { isLoaded: true, cached: false, loadError: failed ? translateErrorMessage(failed.error) : null }
  } catch (error) {
    const kept = offlineKey && isAway(error) ? await readOffline(request, offlineKey) : undefined
    if (!isCurrent()) return undefined
    if (!kept || !isSameOwner()) return { isLoaded: false, loadError: translateErrorMessage(error) }
    store().setPrFiles(cacheKey, kept.files)
    store().setPrDiff(cacheKey, kept.diff)
    store().setPrDetails(cacheKey, kept.details)
    return { isLoaded: true, cached: true, loadError: null }
  }
}

/** Reloads everything except the changes, which only a new commit can change. */
export async function readPrDetails(request: PrContentRequest, isWanted: () => boolean): Promise<void> {
  const { cacheKey, prKey, source, location: projectLocation, prNumber } = request
  const isCurrent = () => isWanted() && isStillShown(request)
  const payload = { projectLocation, prNumber }
  const { details, pr } = await pullRequestApi(source).details(payload)
  if (!isCurrent()) return
  const held = store().prDetails[cacheKey]?.reviewThreads
  store().setPrDetails(cacheKey, held ? withThreads(details, held) : details)
  if (pr) store().setPrData(prKey, pr)
  const threadSource = details.source ?? pr?.source ?? source
  if (threadSource && !threadSource.capabilities.reviewThreads) return
  const { threads } = await pullRequestApi(threadSource).threads(payload)
  if (isCurrent()) store().setPrDetails(cacheKey, withThreads(details, threads))
}

/**
 * Adds the review threads. Leaves out unresolved threads that have only one comment and belong to no file,
 * because forges also list that comment among the normal ones.
 */
function withThreads(details: PrDetails, threads: readonly PrReviewThread[]): PrDetails {
  const reviewThreads = threads.filter(
    ({ path, comments, isResolved }) => path || comments.length > 1 || isResolved,
  )
  const inThreads = new Set(reviewThreads.flatMap((thread) => thread.comments.map(({ id }) => id)))
  return { ...details, reviewThreads, comments: details.comments.filter(({ id }) => !inThreads.has(id)) }
}

function isStillShown({ prKey, prNumber, source, headSha }: PrContentRequest): boolean {
  const shown = store().prData[prKey]
  if (shown === null) return false
  return (
    (shown === undefined || shown.number === prNumber) &&
    prSourceKey(shown?.source) === prSourceKey(source) &&
    shown?.headSha === headSha
  )
}

function isAway(error: unknown): boolean {
  // This error means that the forge didn't answer the host in time. So the host itself is reachable.
  if (error instanceof RemoteRequestError && error.code === 'forge_timeout') return false
  return isTransientHostError(error) || (error instanceof Error && isTransientHostError(error.cause))
}

const offlineKeyOf = (
  { projectId, location, prNumber, source, headSha }: PrContentRequest,
  ownerKey: string,
): string =>
  JSON.stringify([
    ownerKey,
    'review',
    projectId,
    location,
    prNumber,
    prSourceKey(source) ?? null,
    headSha ?? null,
  ])

function keepOffline({ prKey, cacheKey }: PrContentRequest, offlineKey: string): void {
  const { prData, prDetails, prFiles, prDiffs } = store()
  const copy = {
    pr: prData[prKey] ?? undefined,
    details: prDetails[cacheKey],
    files: prFiles[cacheKey],
    diff: prDiffs[cacheKey],
  }
  const snapshot = PrReviewSnapshotSchema.safeParse(copy)
  if (snapshot.success) void writeReviewCache(offlineKey, snapshot.data)
}

async function readOffline({ prNumber, source, headSha }: PrContentRequest, offlineKey: string) {
  const kept = await readReviewCache(offlineKey, PrReviewSnapshotSchema)
  const isSameSource = (other: PrSource | undefined) => prSourceKey(other) === prSourceKey(source)
  const { pr, details } = kept ?? {}
  const isOurs = details?.number === prNumber && isSameSource(details.source)
  const isSamePr = !pr || (pr.number === prNumber && pr.headSha === headSha && isSameSource(pr.source))
  return isOurs && isSamePr ? kept : undefined
}
