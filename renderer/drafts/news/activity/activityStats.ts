/*
 * Collects usage statistics from this machine and the paired hosts, and merges them into one
 * result. `listStatsHosts` picks the hosts, and their joined keys identify both the cached result
 * and a load in progress. `loadActivityStats` answers from the cache, joins a running load or asks
 * all hosts. Failed requests leave gaps in a host's answer, which the merge skips.
 */
import type { ProfileCoreStats, ProfileTokenStats } from '../../../contracts/records/usage/profile.ts'
import { selectBrowserBridgeClientServer } from '../../../remote/browserClient/selectBoundServer.ts'
import { stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import type { RemoteServersState } from '../../../remote/servers/types.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { ownSource, pairedSource, type StatsSource } from '../../../usage/profile/loading/statsSources.ts'
import { mergeProfileCoreStats } from '../../../usage/statistics/mergeProfileCoreStats.ts'
import { mergeProfileTokenStats } from '../../../usage/statistics/mergeProfileTokenStats.ts'
import type { CoreStats, EnvironmentSummary, TokenStats } from '../../../usage/statistics/records.ts'

/** The user's activity on this machine, and on the paired ones that are online. */
export type ActivityStats = {
  core: CoreStats | undefined
  tokens: TokenStats | undefined
  envs: readonly EnvironmentSummary[]
}
export type StatsHost = { connectionKey: string; label: string; platform: string }
export type HostAnswer = { core?: ProfileCoreStats | undefined; tokens?: ProfileTokenStats | undefined }

/**
 * A shared constant, so that empty results keep the same identity and setting one again doesn't
 * cause a render.
 */
export const NO_ACTIVITY: ActivityStats = { core: undefined, tokens: undefined, envs: [] }

/**
 * Ten minutes, compared with `Date.now()`.
 */
const KEPT_MS = 600_000

/** Returns the paired hosts that can provide statistics, without this window's own host. */
export function listStatsHosts(state: RemoteServersState): StatsHost[] {
  // The server that this window is bound to already answers as the own source. The filter compares
  // object identity, and while `bound` is undefined it excludes no server for this reason.
  const bound = isRemoteHttpWebsocketTransport() ? selectBrowserBridgeClientServer(state) : undefined
  // Sorting makes the result independent of the order of the servers, so the same set of hosts
  // gives the same key in `hostSetKey`.
  return state.servers
    .filter(
      (server) =>
        server !== bound &&
        server.scopes.includes('session:read') &&
        state.runtime[remoteServerConnectionKey(server)]?.status === 'online',
    )
    .map((server) => ({
      connectionKey: remoteServerConnectionKey(server),
      label: stripDesktopLabelPrefix(server.label),
      platform: server.platform ?? 'linux',
    }))
    .sort((a, b) => (a.connectionKey < b.connectionKey ? -1 : 1))
}

export const hostSetKey = (hosts: readonly StatsHost[]): string =>
  hosts.map(({ connectionKey }) => connectionKey).join('\0')

/**
 * Holds one result. A load for another set of hosts replaces it.
 */
let cached: { key: string; at: number; value: ActivityStats } | undefined
const loading = new Map<string, Promise<ActivityStats>>()

/**
 * Without a key, returns the last result for whatever hosts it was loaded. The age isn't checked
 * in either case.
 */
export const readCachedActivity = (key?: string): ActivityStats | undefined =>
  key === undefined || cached?.key === key ? cached?.value : undefined

/**
 * Loads the activity from all hosts in parallel. `onPartial` receives this machine's figures while others are
 * still loading.
 */
export function loadActivityStats(
  hosts: readonly StatsHost[],
  onPartial?: (stats: ActivityStats) => void,
): Promise<ActivityStats> {
  const key = hostSetKey(hosts)
  // `onPartial` isn't called here, because the full result is available at once.
  if (cached?.key === key && Date.now() - cached.at < KEPT_MS) return Promise.resolve(cached.value)
  let load = loading.get(key)
  // Callers with the same hosts share one load. Only the `onPartial` of the caller that started it
  // is used.
  if (!load) {
    load = askAll(hosts, onPartial)
      .then((value) => {
        // A result without core statistics isn't cached, so the next call asks the hosts again
        // instead of keeping the failure for ten minutes.
        if (value.core) cached = { key, at: Date.now(), value }
        return value
      })
      .finally(() => loading.delete(key))
    // The `finally` callback runs asynchronously, so it can't delete the entry before it is set
    // here.
    loading.set(key, load)
  }
  return load
}

async function askAll(
  hosts: readonly StatsHost[],
  onPartial: ((stats: ActivityStats) => void) | undefined,
): Promise<ActivityStats> {
  const own = ask(ownSource)
  // Starts the requests to the paired hosts before waiting for the own answer. A failed request
  // becomes undefined in `ask`, so it doesn't make the `Promise.all` below reject.
  const paired = hosts.map(async (host) => ({ host, ...(await ask(pairedSource(host.connectionKey))) }))
  const answer = await own
  // Without paired hosts, the partial result would equal the final one, which follows immediately.
  if (hosts.length > 0 && answer.core) onPartial?.(mergeActivityStats(answer, []))
  return mergeActivityStats(answer, await Promise.all(paired))
}

/** Loads the statistics of one host. If a request fails, its part of the result is undefined. */
async function ask(source: StatsSource): Promise<HostAnswer> {
  // `getTimezoneOffset` is positive west of UTC, so the sign is reversed: at UTC+2 it returns
  // -120, and the request says 120.
  const request = {
    scope: 'device',
    window: 'all',
    utcOffsetMinutes: -new Date().getTimezoneOffset(),
  } as const
  const [core, tokens] = await Promise.allSettled([source.core(request), source.tokens(request)])
  return {
    core: core.status === 'fulfilled' ? core.value : undefined,
    tokens: tokens.status === 'fulfilled' ? tokens.value : undefined,
  }
}

/** Merges the answers of all hosts. A machine that is paired twice counts once. */
export function mergeActivityStats(
  own: HostAnswer,
  paired: readonly (HostAnswer & { host: StatsHost })[],
): ActivityStats {
  const envs: EnvironmentSummary[] = []
  const allTokens = new Map<string, ProfileTokenStats>()
  const add = ({ core, tokens }: HostAnswer, host?: StatsHost) => {
    // A missing or empty device id falls back to the connection key, and for this machine to a
    // fixed name.
    const id = core?.device.id || host?.connectionKey || 'primary'
    if (core && !envs.some((env) => env.id === id)) {
      const label = host?.label ?? core.device.label
      const platform = host?.platform ?? core.device.platform
      envs.push({ id, label, platform, isCurrent: !host, core, ...(tokens && { tokens }) })
    }
    // Tokens have their own check for duplicates, because an answer can contain them without core
    // statistics. They then count in the total, although the machine has no entry in `envs`.
    const tokensId = tokens?.device.id || id
    if (tokens && !allTokens.has(tokensId)) allTokens.set(tokensId, tokens)
  }
  // Goes first, so that this machine's own answer wins if it is also paired with itself.
  add(own)
  for (const { host, ...answer } of paired) add(answer, host)

  const cores = envs.map(({ core }) => core)
  // Token statistics alone aren't enough: without core statistics from at least one machine, the
  // result is empty.
  if (!isFilled(cores)) return NO_ACTIVITY
  const tokens = [...allTokens.values()]
  return {
    core: mergeProfileCoreStats(cores),
    tokens: isFilled(tokens) ? mergeProfileTokenStats(tokens) : undefined,
    envs,
  }
}

/**
 * Narrows the type to a list with a first element, which the merge functions then receive.
 */
const isFilled = <T>(list: readonly T[]): list is readonly [T, ...T[]] => list.length > 0
