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

/** The answers themselves go into the cache. */
export type LoadProgress = { isCoreLoading?: boolean; areTokensLoading?: boolean; error?: unknown }

type Load = {
  /** Whose cache, and the place in it. */
  scope: string
  key: string
  /** Where the same is for all time, when this is for less. */
  wholeKey?: string | undefined
  request: ProfileStatsRequest
  report: (progress: LoadProgress) => void
}

/** Reads the statistics of one device. The function it returns drops what has not been answered yet. */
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
 * Reads the statistics of all devices and merges them. Unless they were known before, they show with the first answer.
 * The device of the first source is the user's own.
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
  // Figures that were whole a moment ago must not shrink to what has been answered so far.
  const known = readProfileCache(scope)
  const [hadCore, hadTokens] = [known.coreByKey[key] !== undefined, known.tokensByKey[key] !== undefined]
  let failure: unknown

  /** A paired host may be this very machine: it must not count twice. */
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
      // What was dropped is no answer: without another one the page would wait for ever.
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

/** A streak on several devices is known only as far back as their days were asked for, and must not shrink with them. */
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

/** The user may have changed their identity since the question was asked. */
function adoptIdentity(scope: string, revision: number, answer: ProfileCoreStats): ProfileCoreStats {
  const { identityRevision, identity } = readProfileCache(scope)
  if (identityRevision !== revision && identity) return { ...answer, identity }
  changeProfileCache(scope, { identity: answer.identity })
  return answer
}

/** Saves an identity with whoever keeps it, and shows it wherever that device's figures are. */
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
  // Of two changes on their way, the later one holds.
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
