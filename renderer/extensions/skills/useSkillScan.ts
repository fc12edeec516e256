import { useEffect, useEffectEvent, useState } from 'react'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { SkillScan } from '../../contracts/records/extensions/skill.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { callHost } from '../../runtime/bridge.ts'

export type SkillScanRequest = ProcedurePayload<'scanSkills'>

/** Without a key, a location of a paired host finds its host by itself. */
export function scanSkillsOn(
  connectionKey: string | undefined,
  request: SkillScanRequest,
): Promise<SkillScan> {
  if (!connectionKey) return callHost('scanSkills', request)
  return withClient(connectionKey, (client) => client.callRemoteProcedure('scanSkills', request))
}

const scans = new Map<string, SkillScan>()
const underWay = new Map<string, Promise<SkillScan>>()

/** The last scan of a scope shows at once, and is made anew behind it. Views that ask together share one call. */
export function useSkillScan(request: SkillScanRequest, connectionKey?: string) {
  const installedPlugins = useSharedSettingsStore((settings) => settings.installedPlugins)
  const key = JSON.stringify([connectionKey, request, installedPlugins])
  const [reloads, setReloads] = useState(0)
  const [settled, setSettled] = useState<{ key: string; reloads: number; error?: unknown }>()

  function start(): Promise<SkillScan> {
    const scanning: Promise<SkillScan> = scanSkillsOn(connectionKey, request)
      .then((scan) => {
        if (underWay.get(key) === scanning) scans.set(key, scan)
        return scan
      })
      .finally(() => underWay.get(key) === scanning && underWay.delete(key))
    underWay.set(key, scanning)
    return scanning
  }
  const joinOrStart = useEffectEvent(() => underWay.get(key) ?? start())

  useEffect(() => {
    let isWanted = true
    joinOrStart().then(
      () => isWanted && setSettled({ key, reloads }),
      (error: unknown) => isWanted && setSettled({ key, reloads, error }),
    )
    return () => void (isWanted = false)
  }, [key, reloads])

  function reload(): void {
    // A scan that is under way may have looked before the change.
    underWay.delete(key)
    setReloads(reloads + 1)
  }

  const loading = settled?.key !== key || settled.reloads !== reloads
  return { scan: scans.get(key), loading, error: loading ? undefined : settled.error, reload }
}
