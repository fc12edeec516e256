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

/** Whose skills a page shows: the user's on a machine, those inside one WSL distribution, or a project's. */
export type SkillTarget = {
  /** One of the scope picker's. */
  id: string
  scope: SkillScope
  project?: Project
  wslDistro?: string
}

/** A project that is gone leaves the user's own skills. */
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

/** The target as host procedures name it. A host that is called by its key knows its folders without that key. */
export function skillTargetLocation(
  { project, wslDistro }: SkillTarget,
  connectionKey: string | undefined,
): Place {
  if (wslDistro) return { wslDistro }
  if (!project) return {}
  return { projectLocation: connectionKey ? hostProjectLocation(project.location) : project.location }
}

/** Files are read and written in a place that holds them: here, the skill's own folder. */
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
