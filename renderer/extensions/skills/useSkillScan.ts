import { callHostByKey } from '../../remote/clients/callHostByKey.ts'
import type { ProcedurePayload } from '../../contracts/procedures/catalogue.ts'
import type { SkillScan } from '../../contracts/records/extensions/skill.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { createSharedAnswers } from '../../frame/util/sharedAnswers.ts'
import { type Loaded, useLoaded } from '../../frame/util/useLoaded.ts'
import { usePluginsStore } from '../plugins/usePluginsStore.ts'

export type SkillScanRequest = ProcedurePayload<'scanSkills'>

/**
 * The cached skills, shared by all views. If the user changes skills in the settings, the composer behind
 * them reloads its list, too.
 */
const shared = createSharedAnswers<SkillScan>({ most: 20 })

/** Call this when an agent may have written skills, because no event reports that. */
export const lookForNewSkills = () => shared.invalidate()

/**
 * Returns the skills of the user, a WSL distribution or a project. Without `connectionKey`, asks the host on
 * which the project is.
 */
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
