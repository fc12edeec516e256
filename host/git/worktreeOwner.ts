import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { HostError } from '../http/hostError.ts'
import { git } from './git.ts'
import { findRepository, type Repository } from './repository.ts'

/*
 * What the host notes about a branch that it made. It stands in the branch's own settings, so git forgets it with
 * the branch.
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

/** The remote's branch that each of these follows, as git shortens it. Empty for one that follows none. */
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

/** Windows ask for every worktree, and a file takes much less time than git. */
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

/** Refuses to touch what another program or person has made under the same name meanwhile. */
export async function requireOwner(folder: string, branch: string, token: string): Promise<void> {
  if ((await readBranchNote(folder, branch, 'owner')) === token) return
  throw new HostError(
    409,
    'worktree_owner_changed',
    `The branch "${branch}" belongs to somebody else by now.`,
  )
}

const key = (branch: string, note: Note) => `branch.${branch}.quorvane-${note}`
