import { withCopyIfPossible } from '../git/safetyCopies.ts'
import { randomUUID } from 'node:crypto'
import { cp, lstat, mkdir, realpath, rm } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve } from 'node:path'
import type {
  SkillAvailability,
  SkillEntry,
  SkillScope,
} from '../../renderer/contracts/records/extensions/skill.ts'
import { canSwitchOn } from '../../renderer/contracts/records/extensions/canSwitchOn.ts'
import { isInside, resolveProjectPath } from '../files/projectPath.ts'
import { HostError, notFound } from '../http/hostError.ts'
import { replaceFolder } from '../replaceFolder.ts'
import { linkFolder, moveSkill } from './moveSkill.ts'
import { readSkillFile, scanSkills } from './scanSkills.ts'
import { foldersOfDisabled, type SkillPlace, skillRoots } from './skillFolders.ts'

/** Returns a skill only if a scan finds it. Otherwise, clients could name any folder of the machine. */
async function requireSkill(place: SkillPlace, absolutePath: string): Promise<SkillEntry> {
  const { skills } = await scanSkills(place)
  const skill = skills.find((each) => each.absolutePath === absolutePath)
  if (!skill) throw notFound('This skill no longer exists. Refresh the list.')
  if (!skill.mutable) throw new HostError(403, 'skill_read_only', `${skill.name} can't be changed here.`)
  return skill
}

export async function setSkillEnabled(
  place: SkillPlace,
  absolutePath: string,
  enabled: boolean,
): Promise<void> {
  const skill = await requireSkill(place, absolutePath)
  if (skill.enabled === enabled) return
  if (enabled && !canSwitchOn(skill))
    throw new HostError(422, 'skill_invalid', `${skill.name} has an error and can't be turned on.`)
  const folder = enabled ? skill.rootPath : foldersOfDisabled(skill.rootPath)[0]
  if (skill.scope === 'project') await refuseOutside(place.project, folder)
  await mkdir(folder, { recursive: true })
  await refuseTaken(join(folder, skill.folderName))
  await moveSkill(absolutePath, folder)
}

export async function deleteSkill(place: SkillPlace, absolutePath: string): Promise<void> {
  await requireSkill(place, absolutePath)
  // If the skill is a link, only the link is deleted, not the folder to which it leads.
  await withCopyIfPossible(dirname(absolutePath), [basename(absolutePath)], () =>
    rm(absolutePath, { recursive: true }),
  )
}

export type SkillImport = {
  sourcePath: string
  source: SkillPlace
  destination: SkillPlace
  destinationScope: SkillScope
  availability: SkillAvailability
  mode: 'copy' | 'link'
  replace: boolean
}

/**
 * Imports all skills, or none if one is refused. Agents often have copies of the same skill, which is
 * imported only once.
 */
export async function importSkills(requests: readonly SkillImport[]): Promise<void> {
  const chosen = new Map<string, { text: string | undefined; copy: () => Promise<void> }>()
  for (const request of requests) {
    const { skill, target, copy } = await prepareImport(request)
    const { text } = await readSkillFile(skill.skillFilePath)
    const same = chosen.get(target.toLowerCase())
    if (same && same.text !== text)
      throw new HostError(
        409,
        'skill_exists',
        `Two different skills are called "${skill.folderName}". Choose one of them.`,
      )
    if (!same) chosen.set(target.toLowerCase(), { text, copy })
  }
  for (const { copy } of chosen.values()) await copy()
}

type PreparedImport = { skill: SkillEntry; target: string; copy: () => Promise<void> }

async function prepareImport(request: SkillImport): Promise<PreparedImport> {
  const { source, destination, destinationScope, availability, replace } = request
  const skill = await requireSkill(source, request.sourcePath)
  if (!skill.valid) throw new HostError(422, 'skill_invalid', `${skill.name} has an error.`)
  const root = skillRoots(destination).find(
    ({ scope, keeper }) => scope === destinationScope && keeper.availability === availability,
  )
  if (!root) throw new HostError(400, 'invalid_request', 'A skill for a project needs the project.')
  const places = [root.path, ...foldersOfDisabled(root.path)]
  if (root.scope === 'project') for (const place of places) await refuseOutside(root.base, place)
  await mkdir(root.path, { recursive: true })

  const target = join(root.path, skill.folderName)
  // Compare real paths, because the skill to import may be a link to the one that it would replace.
  const folders = await Promise.all(places.map((place) => realpath(place).catch(() => place)))
  const replaced = folders.map((folder) => join(folder, skill.folderName))
  if (
    resolve(target) === resolve(skill.absolutePath) ||
    replaced.includes(await realpath(skill.absolutePath))
  )
    throw new HostError(409, 'skill_exists', `${skill.name} already exists there.`)
  if (!replace) for (const place of places) await refuseTaken(join(place, skill.folderName))
  return { skill, target, copy: () => placeSkill(skill, root.path, request) }
}

async function placeSkill(skill: SkillEntry, root: string, { mode, replace }: SkillImport): Promise<void> {
  const target = join(root, skill.folderName)
  // Copy to a name that scans ignore, so that an incomplete copy is never used as a skill.
  const draft = join(root, `.import-${randomUUID()}`)
  try {
    if (mode === 'link') await linkFolder(await realpath(skill.absolutePath), draft)
    else await copySkill(skill.absolutePath, draft)
    const places = replace ? [root, ...foldersOfDisabled(root)] : []
    const formers = places.map((place) => join(place, skill.folderName))
    await replaceFolder(formers, draft, target)
  } finally {
    await rm(draft, { recursive: true, force: true })
  }
}

/**
 * Copies a skill. Leaves out links that lead out of its folder, because the copy would then include files
 * that don't belong to the skill.
 */
async function copySkill(from: string, to: string): Promise<void> {
  const source = await realpath(from)
  await cp(source, to, {
    recursive: true,
    dereference: true,
    filter: async (path) => isInside(source, await realpath(path).catch(() => '/')),
  })
}

/**
 * Throws if the skills folder is outside of the project: a repository may contain a link in its place, which
 * leads to any folder of the machine.
 */
async function refuseOutside(project = '', folder: string): Promise<void> {
  await resolveProjectPath({ kind: 'posix', path: project }, relative(project, folder))
}

async function refuseTaken(path: string): Promise<void> {
  const isTaken = await lstat(path).then(
    () => true,
    () => false,
  )
  if (isTaken)
    throw new HostError(409, 'skill_exists', `There is already a skill in the folder "${basename(path)}".`)
}
