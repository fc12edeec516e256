/*
 * Offers the skill operations as procedures that clients can call. Each handler turns the
 * locations in its request into a `SkillPlace` and leaves the work on files to the functions that
 * scan, change or install skills. Requests that name a WSL distribution are refused while doing
 * so, before any skill is touched.
 */
import { homedir } from 'node:os'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { SkillMarketplace } from '../../renderer/contracts/records/extensions/skill.ts'
import { withFolderChecks, requireKnownFolder } from '../files/knownFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { procedure } from '../http/procedure.ts'
import { pluginSkills } from '../plugins/activePlugins.ts'
import { scanPlugins } from '../plugins/scanPlugins.ts'
import { deleteSkill, importSkills, setSkillEnabled } from './changeSkills.ts'
import { scanSkills } from './scanSkills.ts'
import type { SkillPlace } from './skillFolders.ts'
import { installSkill, searchSkills } from './skillMarketplace.ts'

/** Manages the skills in the folders of the user, the projects and plugins. */
export function createSkillsModule(host: HostContext): HostModule {
  const { dataDir, settings } = host
  // Without a location, `project` is undefined and only the global folders are searched. `home` is
  // the home of the user who runs the host, whoever sends the request.
  function placeOf(location: ProjectLocation | undefined, wslDistro: string | undefined): SkillPlace {
    if (wslDistro)
      throw new HostError(422, 'wsl_unsupported', "Skills inside WSL can't be reached from here.")
    return { home: homedir(), dataDir, project: location && locationHostPath(location) }
  }
  return {
    procedures: withFolderChecks(host, [
      procedure('scanSkills', async ({ projectLocation, wslDistro, agentKind, pluginOverrides }) => {
        const place = placeOf(projectLocation, wslDistro)
        // Read again for each scan, so a change to the installed plugins shows in the next one.
        // `scanSkills` puts the plugins' skills last, so an enabled, valid skill of the same name
        // in one of the agent's folders takes precedence.
        const choice = { installed: settings.read().installedPlugins, overrides: pluginOverrides }
        return scanSkills({
          ...place,
          agentKind,
          pluginSkills: await pluginSkills(scanPlugins(dataDir, place.project), choice),
        })
      }),
      procedure('setSkillEnabled', ({ projectLocation, wslDistro, absolutePath, enabled }) =>
        setSkillEnabled(placeOf(projectLocation, wslDistro), absolutePath, enabled),
      ),
      procedure('deleteSkill', ({ projectLocation, wslDistro, absolutePath }) =>
        deleteSkill(placeOf(projectLocation, wslDistro), absolutePath),
      ),
      procedure('importSkills', async ({ skills }, { session }) => {
        // Each skill can name two projects, one to copy from and one to write to. All of them are
        // checked before the import begins, so a refused folder in the last entry means that none
        // of the skills is imported.
        for (const { sourceProjectLocation, projectLocation } of skills) {
          for (const location of [sourceProjectLocation, projectLocation])
            if (location) await requireKnownFolder(host, session, locationHostPath(location))
        }
        // Replaces the locations of both ends with places. The remaining fields of each skill are
        // passed on as they are.
        await importSkills(
          skills.map(({ sourceProjectLocation, sourceWslDistro, projectLocation, wslDistro, ...skill }) => ({
            ...skill,
            source: placeOf(sourceProjectLocation, sourceWslDistro),
            destination: placeOf(projectLocation, wslDistro),
          })),
        )
        return {}
      }),
      procedure('listSkillMarketplace', async ({ marketplace, query = '' }, { signal }) => {
        requireOffered(marketplace)
        // Trimmed first, so a query of spaces counts as empty and returns no skills without asking
        // the site. The `total` below is the number of skills returned here, not of those the site
        // has.
        const skills = await searchSkills(query.trim(), signal)
        return { marketplace, total: skills.length, skills }
      }),
      procedure('installMarketplaceSkill', async (request, { signal }) => {
        // What remains in `to` are the choices for the import, such as the scope and whether to
        // replace an existing skill. The place is worked out before the download, so a request for
        // WSL fails without using the network.
        const { marketplace, marketplaceSkillId, projectLocation, wslDistro, ...to } = request
        requireOffered(marketplace)
        const destination = placeOf(projectLocation, wslDistro)
        await installSkill(marketplaceSkillId, { ...to, destination }, signal)
        return {}
      }),
    ]),
  }
}

/**
 * Must be called before the marketplace is used, because the search and the installation take no
 * marketplace and always ask the same site.
 */
function requireOffered(marketplace: SkillMarketplace): void {
  if (marketplace !== 'skills-sh') throw notFound('This host does not know this marketplace.')
}
