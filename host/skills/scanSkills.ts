import { readForeignText } from '../files/readForeignFile.ts'
import type { Dirent } from 'node:fs'
import { readdir, realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { SkillEntry, SkillScan } from '../../renderer/contracts/records/extensions/skill.ts'
import { readYamlEntries } from '../readYamlEntries.ts'
import { hideFormerlyDisabled } from './moveSkill.ts'
import {
  foldersOfDisabled,
  requireWithinProject,
  type SkillPlace,
  skillRoots,
  type SkillRoot,
} from './skillFolders.ts'

const MAX_FILE_BYTES = 512 * 1024
/**
 * The maximum length of a field in a skill's header. That is plenty, because agents only accept descriptions
 * of a thousand characters.
 */
const MAX_HEAD_LENGTH = 8 * 1024

type FoundSkill = { skill: SkillEntry; text?: string | undefined }

export async function scanSkills({
  agentKind,
  pluginSkills = [],
  ...place
}: SkillPlace & {
  agentKind?: string | undefined
  pluginSkills?: readonly SkillEntry[]
}): Promise<SkillScan> {
  const issues: SkillScan['issues'] = []
  const roots = skillRoots(place)
  await Promise.all(roots.map(hideFormerlyDisabled))
  const folders = roots.flatMap((root) =>
    [root.path, ...foldersOfDisabled(root.path)].map((path) => ({ root, path })),
  )
  // An agent's skills are also offered to all of its profiles, so ignore the name of the profile.
  const [driver] = (agentKind ?? '').split(':')
  const places = await eachPlaceOnce(folders, driver)
  const found = (await Promise.all(places.map((place) => readRoot(place, issues)))).flat()
  const shown = found.filter((each) => !leadsToDisabled(each, found))
  const skills = [...shown.map((each) => withImportState(each, found)), ...pluginSkills]

  // If skills have the same name, the first is used: those of the project before the user's, and the agent's
  // own before shared ones.
  const offered = skills.filter(
    ({ valid, enabled, origin, providerId }) =>
      valid && enabled && (origin !== 'external' || providerId === driver),
  )
  const effective = offered.filter((skill) => offered.find(({ name }) => name === skill.name) === skill)
  // Users invoke a skill by mentioning it in their prompt, which adds a link to the skill's file. This works
  // with every agent.
  return {
    invocation: 'prompt',
    skills,
    effectiveSkillIds: effective.map(({ id }) => id),
    issues,
    canLinkToGlobal: true,
  }
}

/**
 * `owners` names the agents that look for skills in this folder. If it is the shared one, this is only
 * "Shared".
 */
type SkillsFolder = { root: SkillRoot; path: string; owners: string }

/**
 * Merges folders that are the same. Many users link an agent's folder to the shared one, or to another
 * agent's. If both were listed, their skills would look like copies, and deleting one "copy" would delete the
 * skill for every agent.
 */
async function eachPlaceOnce(
  folders: readonly Omit<SkillsFolder, 'owners'>[],
  driver: string | undefined,
): Promise<SkillsFolder[]> {
  const places = await Promise.all(
    folders.map(async ({ root, path }) => `${root.scope}:${await realpath(path).catch(() => path)}`),
  )
  return folders.flatMap((folder, index) => {
    const same = folders.filter((_folder, other) => places[other] === places[index])
    const shared = same.find(({ root }) => root.keeper.availability === 'shared')
    const shown = shared ?? same.find(({ root }) => root.keeper.id === driver) ?? same[0]
    if (folder !== shown) return []
    const owners = (shared ? [shared] : same).map(({ root }) => root.keeper.label)
    return { ...folder, owners: owners.join(', ') }
  })
}

async function readRoot(place: SkillsFolder, issues: SkillScan['issues']): Promise<FoundSkill[]> {
  const { root, path } = place
  const entries = await readdir(path, { withFileTypes: true }).catch(({ code }: NodeJS.ErrnoException) => {
    if (code !== 'ENOENT' && code !== 'ENOTDIR') issues.push({ providerId: root.keeper.id, path })
    return []
  })
  const folders = entries.filter((entry) => !entry.isFile() && !entry.name.startsWith('.'))
  return Promise.all(folders.map((folder) => readSkill(place, folder)))
}

async function readSkill({ root, path: parent, owners }: SkillsFolder, folder: Dirent): Promise<FoundSkill> {
  const { keeper, scope } = root
  const enabled = parent === root.path
  const absolutePath = join(parent, folder.name)
  const whyUnreachable = await requireWithinProject(root, absolutePath).then(() => undefined, whyUnread)
  const { text, ...facts }: SkillFacts = whyUnreachable
    ? { invalidReason: whyUnreachable }
    : await readSkillFile(join(absolutePath, 'SKILL.md'))
  const skill: SkillEntry = {
    id: `${scope}:${keeper.id}:${enabled ? '' : 'off:'}${folder.name}`,
    ...facts,
    name: facts.name ?? folder.name,
    valid: facts.invalidReason === undefined,
    enabled,
    mutable: !whyUnreachable,
    origin: keeper.availability ? 'managed' : 'external',
    ...(keeper.availability && { availability: keeper.availability }),
    linked: folder.isSymbolicLink(),
    folderName: folder.name,
    absolutePath,
    skillFilePath: join(absolutePath, 'SKILL.md'),
    rootPath: root.path,
    scope,
    scopeLabel: scope === 'project' ? 'Project' : 'Global',
    providerId: keeper.id,
    providerLabel: owners,
  }
  return { skill, text }
}

type SkillFacts = Partial<Pick<SkillEntry, 'name' | 'description' | 'invalidReason'>> & { text?: string }

export async function readSkillFile(path: string): Promise<SkillFacts> {
  try {
    const text = await readForeignText(path, MAX_FILE_BYTES)
    return { ...readHead(text, basename(dirname(path))), text }
  } catch (error) {
    return { invalidReason: whyUnread(error) }
  }
}

function whyUnread(error: unknown): 'missing-file' | 'too-large' | 'read-error' {
  const { code } = error as NodeJS.ErrnoException
  if (code === 'EFBIG') return 'too-large'
  return code === 'ENOENT' || code === 'ENOTFILE' ? 'missing-file' : 'read-error'
}

function readHead(text: string, folderName: string): SkillFacts {
  const head = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---/.exec(text)?.[1]
  if (head === undefined) return { invalidReason: 'missing-frontmatter' }
  const [name, description] = [readField(head, 'name'), readField(head, 'description')]
  if (name === undefined || description === undefined) return { invalidReason: 'too-large' }
  const named = name || folderName
  if (!/^[a-z\d][a-z\d-]{0,63}$/.test(named)) return { invalidReason: 'invalid-name' }
  return description ? { name: named, description } : { name: named, invalidReason: 'missing-description' }
}

/**
 * Reads a field of the header. If YAML doesn't read it as text, returns it as it is written, because users
 * write "Use when: it rains" or "[Beta] Bakes". Undefined if it is too long.
 */
function readField(head: string, field: 'name' | 'description'): string | undefined {
  const read = readYamlEntries(head, [field], MAX_HEAD_LENGTH)
  const value = read?.fields[field]
  if (!read || typeof value === 'string') return (value as string | undefined)?.trim()
  const written = new RegExp(`^${field}[ \\t]*:(.*(?:\\r?\\n[ \\t].*)*)`, 'm').exec(head)?.[1] ?? ''
  return written.slice(0, MAX_HEAD_LENGTH).replace(/\s+/g, ' ').trim()
}

/**
 * Whether the skill is a broken link to a shared skill that the user has disabled, which moved it. Installers
 * create such links in the agents' folders. The list should hide them.
 */
const leadsToDisabled = ({ skill }: FoundSkill, found: readonly FoundSkill[]) =>
  skill.linked &&
  skill.invalidReason === 'missing-file' &&
  sharedNamesake(skill, found)?.skill.enabled === false

/**
 * If the shared folder contains a skill with the same name as this one from an agent's folder, marks this one
 * as already imported, or as a conflict if their texts differ.
 */
function withImportState({ skill, text }: FoundSkill, found: readonly FoundSkill[]): SkillEntry {
  const own = sharedNamesake(skill, found)
  if (!own) return skill
  return { ...skill, importState: own.text === text ? 'already-imported' : 'conflict' }
}

function sharedNamesake(skill: SkillEntry, found: readonly FoundSkill[]): FoundSkill | undefined {
  if (skill.origin !== 'external') return undefined
  return found.find(
    ({ skill: other }) =>
      other.availability === 'shared' &&
      other.scope === skill.scope &&
      other.folderName.toLowerCase() === skill.folderName.toLowerCase(),
  )
}
