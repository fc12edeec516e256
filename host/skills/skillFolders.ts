import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillAvailability, SkillScope } from '../../renderer/contracts/records/extensions/skill.ts'
import { isInside } from '../files/projectPath.ts'
import { HostError } from '../http/hostError.ts'

/** Where to look for skills: in the user's home, the host's own folder, and a project. */
export type SkillPlace = { home: string; dataDir: string; project?: string | undefined }

/**
 * An agent, or a group of agents, with its folder for skills. `availability` is only set for our own folders:
 * `shared` skills are for all agents, `quorvane` skills only for this app.
 */
export type SkillKeeper = { id: string; label: string; folder: string; availability?: SkillAvailability }

/**
 * The folders in which agents keep skills. If several contain a skill with the same name, the first one is
 * used.
 */
const KEEPERS: readonly SkillKeeper[] = [
  { id: 'quorvane', label: 'Quorvane', folder: '.quorvane/skills', availability: 'quorvane' },
  { id: 'claude', label: 'Claude', folder: '.claude/skills' },
  { id: 'codex', label: 'Codex', folder: '.codex/skills' },
  { id: 'gemini', label: 'Gemini', folder: '.gemini/skills' },
  { id: 'shared', label: 'Shared', folder: '.agents/skills', availability: 'shared' },
]

export type SkillRoot = { keeper: SkillKeeper; scope: SkillScope; base: string; path: string }

/**
 * The two folders for disabled skills. The first is beside the skills folder, because OpenCode finds all
 * skills inside that folder. The second is where earlier versions moved disabled skills, some of which can't
 * be moved out.
 */
export const foldersOfDisabled = (skills: string) => [`${skills}.off`, join(skills, '.disabled')] as const

export function skillRoots({ home, dataDir, project }: SkillPlace): SkillRoot[] {
  const rootsIn = (base: string, scope: SkillScope) =>
    KEEPERS.map((keeper) => {
      const own = scope === 'global' && keeper.id === 'quorvane'
      return { keeper, scope, base, path: own ? join(dataDir, 'skills') : join(base, keeper.folder) }
    })
  return [...(project && project !== home ? rootsIn(project, 'project') : []), ...rootsIn(home, 'global')]
}

/**
 * Throws if a path leads out of its project. A repository may contain such links, whose targets must be
 * neither read nor changed.
 */
export async function requireWithinProject({ scope, base }: SkillRoot, path: string): Promise<void> {
  if (scope === 'project' && !isInside(await realpath(base), await realpath(path)))
    throw new HostError(403, 'outside_project', 'This skill is outside the project.')
}
