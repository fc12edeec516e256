import type { Dirent } from 'node:fs'
import { readdir, readFile, realpath, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { parse } from 'yaml'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import type { SkillEntry, SkillScan, SkillScope } from '../../renderer/contracts/records/extensions/skill.ts'
import { isInside } from '../files/projectPath.ts'

/** Who keeps skills where. Those of `shared` are for every agent, all others for the agent of that kind. */
const KEEPERS = [
  { id: 'claude', label: 'Claude', folder: '.claude/skills' },
  { id: 'codex', label: 'Codex', folder: '.codex/skills' },
  { id: 'gemini', label: 'Gemini', folder: '.gemini/skills' },
  { id: 'shared', label: 'Shared', folder: '.agents/skills' },
]

const MAX_FILE_BYTES = 512 * 1024

type Root = { keeper: (typeof KEEPERS)[number]; scope: SkillScope; base: string; path: string }

export async function scanSkills({
  home,
  project,
  agentKind,
}: {
  home: string
  project?: string
  agentKind?: string
}): Promise<SkillScan> {
  const rootsIn = (base: string, scope: SkillScope) =>
    KEEPERS.map((keeper) => ({ keeper, scope, base, path: join(base, keeper.folder) }))
  const roots: Root[] = [
    ...(project && project !== home ? rootsIn(project, 'project') : []),
    ...rootsIn(home, 'global'),
  ]

  const issues: SkillScan['issues'] = []
  const found = await Promise.all(
    roots.map(async (root) => {
      const entries = await readdir(root.path, { withFileTypes: true }).catch(
        ({ code }: NodeJS.ErrnoException) => {
          if (code !== 'ENOENT' && code !== 'ENOTDIR')
            issues.push({ providerId: root.keeper.id, path: root.path })
          return []
        },
      )
      const folders = entries.filter((entry) => !entry.isFile() && !entry.name.startsWith('.'))
      return Promise.all(folders.map((folder) => readSkill(root, folder)))
    }),
  )

  // Of skills with one name the first holds: the project's before the user's, the agent's own before the shared.
  const skills = found.flat()
  const offered = skills.filter(
    ({ valid, providerId }) => valid && (providerId === 'shared' || providerId === agentKind),
  )
  const effective = offered.filter((skill) => offered.find(({ name }) => name === skill.name) === skill)
  // Asked for in words and with a link to its file, a skill reaches every agent.
  return {
    invocation: 'prompt',
    skills,
    effectiveSkillIds: effective.map(({ id }) => id),
    issues,
    canLinkToGlobal: false,
  }
}

async function readSkill(root: Root, folder: Dirent): Promise<SkillEntry> {
  const { keeper, scope } = root
  const absolutePath = join(root.path, folder.name)
  const skillFilePath = join(absolutePath, 'SKILL.md')
  const facts = await readSkillFile(root, skillFilePath).catch(
    ({ code }: NodeJS.ErrnoException): SkillFacts => ({
      invalidReason: code === 'ENOENT' ? 'missing-file' : 'read-error',
    }),
  )
  return {
    id: `${scope}:${keeper.id}:${folder.name}`,
    ...facts,
    name: facts.name ?? folder.name,
    valid: facts.invalidReason === undefined,
    enabled: true,
    mutable: false,
    origin: 'external',
    linked: folder.isSymbolicLink(),
    folderName: folder.name,
    absolutePath,
    skillFilePath,
    rootPath: root.path,
    scope,
    scopeLabel: scope === 'project' ? 'Project' : 'Global',
    providerId: keeper.id,
    providerLabel: keeper.label,
  }
}

type SkillFacts = Partial<Pick<SkillEntry, 'name' | 'description' | 'invalidReason'>>

async function readSkillFile({ scope, base }: Root, path: string): Promise<SkillFacts> {
  // The user's own links may lead anywhere; those that came with a repository must stay in it.
  if (scope === 'project' && !isInside(await realpath(base), await realpath(path)))
    return { invalidReason: 'read-error' }
  const file = await stat(path)
  if (!file.isFile()) return { invalidReason: 'missing-file' }
  if (file.size > MAX_FILE_BYTES) return { invalidReason: 'too-large' }

  const head = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---/.exec(await readFile(path, 'utf8'))?.[1]
  const fields: unknown = head && parse(head, { logLevel: 'silent' })
  if (!isRecord(fields)) return { invalidReason: 'missing-frontmatter' }
  const { name, description } = fields
  if (typeof name !== 'string') return { invalidReason: 'missing-name' }
  if (!/^[a-z\d][a-z\d-]{0,63}$/.test(name)) return { invalidReason: 'invalid-name' }
  if (typeof description !== 'string' || !description.trim())
    return { name, invalidReason: 'missing-description' }
  return { name, description: description.trim() }
}
