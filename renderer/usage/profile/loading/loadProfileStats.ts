import type {
  ProfileCoreStats,
  ProfileIdentity,
  ProfileStatsRequest,
  ProfileTokenStats,
} from '../../../contracts/records/usage/profile.ts'
import { mergeProfileCoreStats } from '../../statistics/mergeProfileCoreStats.ts'
import { mergeProfileTokenStats } from '../../statistics/mergeProfileTokenStats.ts'
import type { CoreStats, EnvironmentSummary } from '../../statistics/records.ts'
import type { StatsSource } from './statsSources.ts'
import { changeProfileCache, readProfileCache } from './useProfileStatsCache.ts'

/** The state of a request. The loaded statistics themselves are stored in the cache. */
export type LoadProgress = { isCoreLoading?: boolean; areTokensLoading?: boolean; error?: unknown }

type Load = {
  /** The window's host, whose part of the cache is used. `key` identifies the requested statistics there. */
  scope: string
  key: string
  /** The cache key of the same statistics for all time. Undefined if the request already covers all time. */
  wholeKey?: string | undefined
  request: ProfileStatsRequest
  report: (progress: LoadProgress) => void
}

/** Loads the statistics of one device. Returns a function that makes it ignore outstanding answers. */
export function loadDeviceStats(
  { scope, key, request, report }: Load,
  source: StatsSource,
  isThisDevice: boolean,
): () => void {
  let isWanted = true
  const revision = readProfileCache(scope).identityRevision
  const keepIdentity = (answer: ProfileCoreStats) => {
    if (isThisDevice) return adoptIdentity(scope, revision, answer)
    const { identityRevision, coreByKey } = readProfileCache(scope)
    const known = coreByKey[key]?.identity
    return identityRevision !== revision && known ? { ...answer, identity: known } : answer
  }
  settle(source.core(request), (answer, error) => {
    if (!isWanted) return
    if (answer) {
      const core = keepIdentity(answer)
      const entry = readProfileCache(scope)
      changeProfileCache(scope, {
        coreByKey: { ...entry.coreByKey, [key]: core },
        envsByKey: { ...entry.envsByKey, [key]: [] },
      })
    }
    const isKnown = readProfileCache(scope).coreByKey[key] !== undefined
    report({ isCoreLoading: false, error: isKnown ? undefined : error })
  })
  settle(source.tokens(request), (answer) => {
    if (!isWanted) return
    if (answer)
      changeProfileCache(scope, { tokensByKey: { ...readProfileCache(scope).tokensByKey, [key]: answer } })
    report({ areTokensLoading: false })
  })
  return () => void (isWanted = false)
}

type Answer<Stats> = { source: StatsSource; stats: Stats }

/**
 * Loads the statistics of all devices and merges them. If nothing is cached, the first answer is shown
 * without waiting for the others. The first source must be the user's own device, because the result contains
 * its identity.
 */
export function loadAllStats(
  { scope, key, wholeKey, request, report }: Load,
  sources: readonly [StatsSource, ...StatsSource[]],
  currentDeviceId: string | undefined,
): () => void {
  const [own] = sources
  const revision = readProfileCache(scope).identityRevision
  const cores = new Map<StatsSource, ProfileCoreStats>()
  const tokens = new Map<StatsSource, ProfileTokenStats>()
  let [openCores, openTokens] = [sources.length, sources.length]
  let isWanted = true
  let ownDeviceId = currentDeviceId
  // If complete figures are already shown, don't replace them with a partial sum.
  const known = readProfileCache(scope)
  const [hadCore, hadTokens] = [known.coreByKey[key] !== undefined, known.tokensByKey[key] !== undefined]
  let failure: unknown

  /**
   * Stores the statistics of a device. Ignores a paired host that is this same machine, so that it isn't
   * counted twice.
   */
  function keep<Stats extends ProfileCoreStats | ProfileTokenStats>(
    answers: Map<StatsSource, Stats>,
    source: StatsSource,
    stats: Stats,
  ): void {
    if (source === own) ownDeviceId = stats.device.id
    else if (stats.device.id === ownDeviceId) return
    answers.set(source, stats)
  }

  function showCores(): void {
    const [first, ...others] = distinct(sources, cores)
    if (!first || (hadCore && openCores > 0)) return
    const envs = [first, ...others].map(({ source, stats }): EnvironmentSummary => {
      const { id, label, platform } = stats.device
      return { id, label: source.label?.() ?? label, platform, isCurrent: source === own, core: stats }
    })
    const entry = readProfileCache(scope)
    const mine = cores.get(own)
    const merged = mergeProfileCoreStats(
      [first.stats, ...others.map(({ stats }) => stats)],
      mine?.identity ?? entry.identity,
      mine?.device,
    )
    const whole = wholeKey === undefined ? undefined : entry.coreByKey[wholeKey]
    changeProfileCache(scope, {
      coreByKey: { ...entry.coreByKey, [key]: whole ? withStreaksOf(whole, merged) : merged },
      envsByKey: { ...entry.envsByKey, [key]: envs },
    })
    report({ isCoreLoading: false, error: undefined })
  }

  function showTokens(): void {
    const [first, ...others] = distinct(sources, tokens)
    if (!first || (hadTokens && openTokens > 0)) return
    const merged = mergeProfileTokenStats(
      [first.stats, ...others.map(({ stats }) => stats)],
      tokens.get(own)?.device,
    )
    changeProfileCache(scope, { tokensByKey: { ...readProfileCache(scope).tokensByKey, [key]: merged } })
  }

  for (const source of sources) {
    settle(source.core(request), (answer, error) => {
      if (!isWanted) return
      openCores -= 1
      if (source === own) failure = error
      if (answer) keep(cores, source, source === own ? adoptIdentity(scope, revision, answer) : answer)
      showCores()
      // If all requests failed or their answers were ignored, end the loading state, or the page would wait
      // forever.
      if (openCores > 0 || cores.size > 0) return
      const isKnown = readProfileCache(scope).coreByKey[key] !== undefined
      report({ isCoreLoading: false, error: isKnown ? undefined : (failure ?? new Error()) })
    })
    settle(source.tokens(request), (answer) => {
      if (!isWanted) return
      openTokens -= 1
      if (answer) keep(tokens, source, answer)
      showTokens()
      report({ areTokensLoading: openTokens > 0 })
    })
  }
  return () => void (isWanted = false)
}

/**
 * Returns the second record, but with the longer streaks of the two. Merged statistics only count streaks
 * within the requested days, so a short period would cut them off. The first record covers all time.
 */
function withStreaksOf({ totals: whole }: CoreStats, { totals, ...stats }: CoreStats): CoreStats {
  const currentStreakDays = Math.max(whole.currentStreakDays, totals.currentStreakDays)
  const longestStreakDays = Math.max(whole.longestStreakDays, totals.longestStreakDays)
  return { ...stats, totals: { ...totals, currentStreakDays, longestStreakDays } }
}

function distinct<Stats extends ProfileCoreStats | ProfileTokenStats>(
  sources: readonly StatsSource[],
  answers: ReadonlyMap<StatsSource, Stats>,
): Answer<Stats>[] {
  const byDevice = new Map<string, Answer<Stats>>()
  for (const source of sources) {
    const stats = answers.get(source)
    if (stats && !byDevice.has(stats.device.id)) byDevice.set(stats.device.id, { source, stats })
  }
  return [...byDevice.values()]
}

/**
 * Caches the identity in an answer. If the user has changed their identity since the request, the answer gets
 * the new one instead.
 */
function adoptIdentity(scope: string, revision: number, answer: ProfileCoreStats): ProfileCoreStats {
  const { identityRevision, identity } = readProfileCache(scope)
  if (identityRevision !== revision && identity) return { ...answer, identity }
  changeProfileCache(scope, { identity: answer.identity })
  return answer
}

/**
 * Saves the user's identity (name, handle and color) on a host, and updates it in all cached statistics of
 * that device.
 */
export async function saveProfileIdentity(
  scope: string,
  identity: ProfileIdentity,
  isOwn: boolean,
  send: (identity: ProfileIdentity) => Promise<{ identity: ProfileIdentity; device: { id: string } }>,
): Promise<void> {
  const revision = readProfileCache(scope).identityRevision + 1
  changeProfileCache(scope, { identityRevision: revision })
  const saved = await send(identity)
  const entry = readProfileCache(scope)
  // The user has changed their identity again during the request, so ignore its answer.
  if (entry.identityRevision !== revision) return
  const coreByKey = Object.entries(entry.coreByKey).map(([key, stats]) => [
    key,
    stats.device.id === saved.device.id ? { ...stats, identity: saved.identity } : stats,
  ])
  changeProfileCache(scope, {
    coreByKey: Object.fromEntries(coreByKey) as typeof entry.coreByKey,
    ...(isOwn && { identity: saved.identity }),
  })
}

function settle<T>(promise: Promise<T>, then: (answer: T | undefined, error?: unknown) => void): void {
  promise.then(
    (answer) => then(answer),
    (error: unknown) => then(undefined, error),
  )
}
