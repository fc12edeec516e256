import { useEffect, useEffectEvent, useState } from 'react'
import { create } from 'zustand'
import { callAgentHost } from '../../agents/callAgentHost.ts'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { SkillScan } from '../../contracts/records/extensions/skill.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { usePluginsStore } from '../plugins/usePluginsStore.ts'

export type SkillScanRequest = ProcedurePayload<'scanSkills'>

const scans = new Map<string, SkillScan>()
const underWay = new Map<string, Promise<SkillScan>>()
let scannedRevision = 0
/** Rises when skills were changed or are looked for anew: a composer behind the settings then does so, too. */
const useReloads = create(() => ({ count: 0 }))

/**
 * The last scan of a scope shows at once, and is made anew behind it. Views that ask together share one call. Without
 * a key, a location of a paired host finds its host by itself.
 */
export function useSkillScan(request: SkillScanRequest, connectionKey?: string) {
  const installedPlugins = useSharedSettingsStore((settings) => settings.installedPlugins)
  const revision = usePluginsStore((state) => state.revision)
  const key = JSON.stringify([connectionKey, request, installedPlugins, revision])
  const reloads = useReloads(({ count }) => count)
  const [settled, setSettled] = useState<{ key: string; reloads: number; error?: unknown }>()

  function start(): Promise<SkillScan> {
    if (scannedRevision !== revision) {
      scans.clear()
      underWay.clear()
      scannedRevision = revision
    }
    const scanning: Promise<SkillScan> = callAgentHost(connectionKey, 'scanSkills', request)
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

  /** Resolves with the new scan, so that whoever changed a skill can wait until it shows. */
  async function reload(): Promise<void> {
    // Scans that are under way may have looked before the change.
    underWay.clear()
    const scanning = start()
    useReloads.setState(({ count }) => ({ count: count + 1 }))
    await scanning.catch(() => undefined)
  }

  const loading = settled?.key !== key || settled.reloads !== reloads
  return { scan: scans.get(key), loading, error: loading ? undefined : settled.error, reload }
}
