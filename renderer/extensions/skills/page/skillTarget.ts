import { wslUncPath } from '../../../contracts/helpers/wslPath.ts'
import type { SkillEntry, SkillScope } from '../../../contracts/records/extensions/skill.ts'
import {
  hostProjectLocation,
  locationAtPath,
  type ProjectLocation,
} from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import {
  GLOBAL_SETTINGS_SCOPE_ID,
  projectSettingsScopeId,
  wslSettingsScopeId,
} from '../../../settings/widgets/scopeIds.ts'

/** The owner of the skills on a page: the user, a WSL distribution or a project. */
export type SkillTarget = {
  /** The id by which menus identify the user, distribution or project. */
  id: string
  scope: SkillScope
  project?: Project
  wslDistro?: string
}

/**
 * Returns the project, WSL distribution or user that was selected by this id. If the project no longer
 * exists, returns the user.
 */
export function findSkillTarget(
  id: string,
  projects: readonly Project[],
  distros: readonly string[],
): SkillTarget {
  const project = projects.find((each) => projectSettingsScopeId(each.id) === id)
  if (project) return { id, scope: 'project', project }
  const wslDistro = distros.find((distro) => wslSettingsScopeId(distro) === id)
  return wslDistro ? { id, scope: 'global', wslDistro } : { id: GLOBAL_SETTINGS_SCOPE_ID, scope: 'global' }
}

type Place = { projectLocation?: ProjectLocation; wslDistro?: string }

/**
 * Returns the location of a project, a WSL distribution or a whole machine, for requests about its skills.
 * With a `connectionKey`, the request already goes to the right host, so the location must not name that host
 * again.
 */
export function skillTargetLocation(
  { project, wslDistro }: SkillTarget,
  connectionKey: string | undefined,
): Place {
  if (wslDistro) return { wslDistro }
  if (!project) return {}
  return { projectLocation: connectionKey ? hostProjectLocation(project.location) : project.location }
}

/**
 * Returns the skill's own folder as a location, because files can only be read and written inside a location.
 */
export function skillFolderLocation(
  { absolutePath }: SkillEntry,
  { projectLocation, wslDistro }: Place,
  platform: string | undefined,
): ProjectLocation {
  if (projectLocation) return locationAtPath(projectLocation, absolutePath)
  if (wslDistro)
    return {
      kind: 'wsl',
      distro: wslDistro,
      linuxPath: absolutePath,
      uncPath: wslUncPath(wslDistro, absolutePath),
    }
  return { kind: platform === 'win32' ? 'windows' : 'posix', path: absolutePath }
}
