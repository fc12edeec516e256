import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { HostError } from '../http/hostError.ts'
import { git } from './git.ts'
import { findRepository, type Repository } from './repository.ts'

/*
 * Notes about branches that the host has created. They are stored in the branch's own Git settings, so that
 * Git deletes them together with the branch.
 */

type Note = 'owner' | 'source'

export async function noteOnBranch(folder: string, branch: string, note: Note, value: string): Promise<void> {
  await git(folder, ['config', '--local', key(branch, note), value])
}

export async function readBranchNote(
  folder: string,
  branch: string,
  note: Note,
): Promise<string | undefined> {
  const repository = await findRepository(folder)
  if (!repository) return undefined
  return findBranchSetting(await readSettings(repository), branch, `quorvane-${note}`)
}

/** Returns the upstream of each branch in Git's short form, or an empty string if there is none. */
export async function readFollowed(folder: string, branches: readonly string[]): Promise<string[]> {
  const repository = await findRepository(folder)
  const settings = repository ? await readSettings(repository) : ''
  return branches.map((branch) => {
    const remote = findBranchSetting(settings, branch, 'remote')
    const followed = findBranchSetting(settings, branch, 'merge')?.replace(/^refs\/heads\//, '')
    if (!remote || !followed) return ''
    return remote === '.' ? followed : `${remote}/${followed}`
  })
}

/**
 * Reads the settings file directly, which is much faster than calling Git: clients need this for every
 * worktree.
 */
const readSettings = ({ commonDir }: Repository) => readForeignText(join(commonDir, 'config')).catch(() => '')

function findBranchSetting(settings: string, branch: string, name: string): string | undefined {
  const header = `[branch "${branch.replaceAll('"', '\\"')}"]`
  const values = settings.split(/^\s*(?=\[)/m).flatMap((section) => {
    if (!section.replace(/^\[branch/i, '[branch').startsWith(header)) return []
    const [, value] = new RegExp(`^\\s*${name}\\s*=\\s*(.*?)\\s*$`, 'm').exec(section) ?? []
    return value?.replace(/^"(.*)"$/, '$1').replace(/\\(.)/g, '$1') ?? []
  })
  return values.at(-1)
}

/**
 * Throws if the branch isn't the one that was created with this token. Someone else may have deleted it, and
 * then created another one with the same name.
 */
export async function requireOwner(folder: string, branch: string, token: string): Promise<void> {
  if ((await readBranchNote(folder, branch, 'owner')) === token) return
  throw new HostError(409, 'worktree_owner_changed', `The branch "${branch}" belongs to somebody else now.`)
}

const key = (branch: string, note: Note) => `branch.${branch}.quorvane-${note}`
