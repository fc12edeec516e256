import { readdir } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { isSameFolder } from '../files/hostPath.ts'
import { readForeignText } from '../files/readForeignFile.ts'
import type { ReadGit } from '../trust/foreignCommits.ts'
import { findUntrusted, folderNotTrusted, type Untrusted } from '../trust/trustedFolders.ts'
import type { GitCommand } from './gitCommand.ts'
import { findRepository } from './repository.ts'

/** What a Git command may use of a repository's own. Strangers may have written its hooks and settings. */
export type Allowed = {
  /** Whether the repository's hooks may run. */
  runsHooks: boolean
  /** Whether Git may get the missing objects of a partial clone from its remote. */
  fetchesMissing: boolean
}

/**
 * Decides whether a command may run the repository's hooks and contact its remotes. Throws if the command needs the
 * user's trust for that. Clients then ask the user, and repeat the request.
 *
 * The answer is only valid for this command, since it depends on the commits that are checked out. Finding out who
 * made these starts Git again, so the host only does it for commands that run hooks or reach outside of the folder.
 */
export async function allowCommand(folder: string, command: GitCommand, read: ReadGit): Promise<Allowed> {
  const mayReach = command.isActing && (await mayReachOutside(folder, command))
  if (!command.mayRunHooks && !mayReach) return { runsHooks: false, fetchesMissing: false }
  const untrusted = await findUntrustedFor(folder, command, read)
  if (!untrusted) return { runsHooks: command.mayRunHooks, fetchesMissing: true }
  const needsTrust =
    (mayReach && isForeign(untrusted)) || (command.needsHooks && (await hasHooks(folder, read)))
  if (needsTrust) throw folderNotTrusted(untrusted)
  return { runsHooks: false, fetchesMissing: !isForeign(untrusted) }
}

/** Whether the user doesn't trust a repository's settings. */
export async function hasForeignSettings(folder: string, read: ReadGit): Promise<boolean> {
  const untrusted = await findUntrusted(folder, read)
  return untrusted !== undefined && isForeign(untrusted)
}

/** A contributor's branch brings files, but the repository's settings are the user's own. */
const isForeign = ({ branch }: Untrusted) => branch === undefined

/**
 * Returns what the user has to trust before a command may run hooks. These follow the files that are checked
 * out, and also those that the command brings.
 */
async function findUntrustedFor(
  folder: string,
  command: GitCommand,
  read: ReadGit,
): Promise<Untrusted | undefined> {
  // Begin with what the command brings: that mostly contains what is checked out, so one answer covers both.
  for (const name of [...(await findBrought(folder, command, read)), 'HEAD']) {
    const untrusted = await findUntrusted(folder, read, name)
    if (untrusted) return untrusted
  }
  return undefined
}

/** Returns the names of what a command checks out or merges. */
async function findBrought(
  folder: string,
  { name: command, args }: GitCommand,
  read: ReadGit,
): Promise<string[]> {
  const name = (args.at(-1) ?? '').replace(/^refs\/(heads|remotes)\//, '')
  if (command === 'pull') {
    const [remote] = args.slice(args.indexOf('--') + 1)
    if (remote !== undefined) return [`${remote}/${name}`]
    const upstream = await read(folder, ['rev-parse', '--abbrev-ref', '@{upstream}'])
    return upstream === undefined ? [] : [upstream.trim()]
  }
  const isCheckout =
    command === 'merge' ||
    (command === 'switch' && !args.includes('--create')) ||
    (command === 'worktree' && args.includes('add'))
  if (!isCheckout || name.startsWith('-')) return []
  // If the branch doesn't exist yet, Git creates it from this remote's branch of the same name.
  const [, remote] = /(?:^| )checkout\.defaultRemote=(\S+)/.exec(args.join(' ')) ?? []
  return remote === undefined ? [name] : [name, `${remote}/${name}`]
}

/**
 * Whether a command may reach beyond the folder in a way that the repository's settings decide: contact a remote,
 * or write files in another place. Commands that only handle files contact a remote in a partial clone, or if Git
 * LFS has to download a file. These requests also go through the settings' proxy.
 */
async function mayReachOutside(folder: string, command: GitCommand): Promise<boolean> {
  const repository = await findRepository(folder)
  if (!repository) return false
  if (command.isReaching) return true
  const files = [join(repository.commonDir, 'config'), join(repository.gitDir, 'config.worktree')]
  const settings = await Promise.all(files.map((file) => readForeignText(file).catch(() => '')))
  return /promisor|partialclone|proxy|worktree\s*=|\[\s*(http|include)/i.test(settings.join('\n'))
}

async function hasHooks(folder: string, read: ReadGit): Promise<boolean> {
  const repository = await findRepository(folder)
  if (!repository) return false
  const usual = join(repository.commonDir, 'hooks')
  // The settings can name another folder. If that is among the files, it differs between branches.
  const place = (await read(folder, ['rev-parse', '--git-path', 'hooks'])) ?? ''
  if (!isSameFolder(resolve(folder, place.trimEnd()), usual)) return true
  return (await readdir(usual).catch(() => [])).some((name) => !name.endsWith('.sample'))
}
