import { callHostByKey } from '../../remote/clients/callHostByKey.ts'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { SkillScan } from '../../contracts/records/extensions/skill.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { createSharedAnswers } from '../../frame/util/sharedAnswers.ts'
import { type Loaded, useLoaded } from '../../frame/util/useLoaded.ts'
import { usePluginsStore } from '../plugins/usePluginsStore.ts'

export type SkillScanRequest = ProcedurePayload<'scanSkills'>

/** A composer behind the settings looks again when skills were changed there. */
const shared = createSharedAnswers<SkillScan>({ most: 20 })

/** Agents write skills, too, and nobody tells of them. */
export const lookForNewSkills = () => shared.invalidate()

/** The skills of a scope. Without a connection's key, a location of a paired host finds its host by itself. */
export function useSkillScan(
  request: SkillScanRequest,
  connectionKey?: string,
  { pollMs }: { pollMs?: number } = {},
): Loaded<SkillScan> {
  const installedPlugins = useSharedSettingsStore((settings) => settings.installedPlugins)
  const revision = usePluginsStore((state) => state.revision)
  return useLoaded(
    [connectionKey, request, installedPlugins, revision],
    () => callHostByKey(connectionKey, 'scanSkills', request),
    { shared, pollMs },
  )
}
