/*
 * Shows cached statistics at once and then loads current ones for the online hosts. The selector
 * returns a string, so changes in the server state that leave the set of hosts alone neither
 * render nor reload.
 */
import { useEffect, useMemo, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import {
  type ActivityStats,
  hostSetKey,
  listStatsHosts,
  loadActivityStats,
  NO_ACTIVITY,
  readCachedActivity,
} from './activityStats.ts'

/** Returns the user's activity. Reloads it when the list of online machines changes. */
export function useActivityStats(): ActivityStats {
  const key = remoteServers((state) => hostSetKey(listStatsHosts(state)))
  const hosts = useMemo(() => (key === undefined ? [] : listStatsHosts(remoteServers.getState())), [key])
  const [stats, setStats] = useState(() => readCachedActivity(key) ?? NO_ACTIVITY)
  useEffect(() => {
    let isGone = false
    const takePartial = (partial: ActivityStats) => {
      // This machine's figures only fill an empty display. They don't replace totals that already
      // include other machines.
      if (!isGone) setStats((shown) => (shown.core ? shown : partial))
    }
    const load = async () => {
      const loaded = await loadActivityStats(hosts, takePartial)
      if (!isGone && (loaded.core || readCachedActivity())) setStats(loaded)
    }
    ignoreFailure(load())
    return () => {
      isGone = true
    }
  }, [hosts])
  return stats
}
