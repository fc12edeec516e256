import { realpath } from 'node:fs/promises'
import { join } from 'node:path'
import type { SkillAvailability, SkillScope } from '../../renderer/contracts/records/extensions/skill.ts'
import { isInside } from '../files/projectPath.ts'
import { HostError } from '../http/hostError.ts'

/** Where skills are looked for: the user's home, the host's own folder, and a project. */
export type SkillPlace = { home: string; dataDir: string; project?: string | undefined }

/** Who keeps skills. Those without an agent are ours: `shared` is where all agents look, `quorvane` is for us alone. */
export type SkillKeeper = { id: string; label: string; folder: string; availability?: SkillAvailability }

/** In the order in which skills of one name win. */
const KEEPERS: readonly SkillKeeper[] = [
  { id: 'quorvane', label: 'Quorvane', folder: '.quorvane/skills', availability: 'quorvane' },
  { id: 'claude', label: 'Claude', folder: '.claude/skills' },
  { id: 'codex', label: 'Codex', folder: '.codex/skills' },
  { id: 'gemini', label: 'Gemini', folder: '.gemini/skills' },
  { id: 'shared', label: 'Shared', folder: '.agents/skills', availability: 'shared' },
]

export type SkillRoot = { keeper: SkillKeeper; scope: SkillScope; base: string; path: string }

/**
 * Where skills of a folder wait that are switched off: beside it, since OpenCode looks into whatever lies in there. Earlier
 * ones that can't be moved are in the second.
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

/** A repository can bring links that lead out of it. What lies behind them is neither read nor changed. */
export async function requireWithinProject({ scope, base }: SkillRoot, path: string): Promise<void> {
  if (scope === 'project' && !isInside(await realpath(base), await realpath(path)))
    throw new HostError(403, 'outside_project', 'This skill lies outside the project.')
}
