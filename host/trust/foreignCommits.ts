import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { repositoryKeyOf } from '../../renderer/contracts/wire/gitRemote.ts'
import { readForeignText } from '../files/readForeignFile.ts'
import { findRepository, readBranchFromFile, type Repository } from '../git/repository.ts'

/** Runs a Git command that only reads. Resolves with its output, which is empty if Git fails. */
export type ReadGit = (folder: string, args: readonly string[]) => Promise<string>

/** What the user trusts in a repository. */
export type Trust = {
  /** The address of the project's remote. Missing if there was none when the user answered. */
  remote?: string | undefined
  /** The user also trusts everything that led to these commits. */
  commits: readonly string[]
}

/** Git receives these commits as arguments, which Windows limits to 32,000 characters. */
const MAX_COMMITS = 400

export const withCommits = (trust: Trust, added: readonly string[]): Trust => ({
  ...trust,
  commits: [...new Set([...added, ...trust.commits])].slice(0, MAX_COMMITS),
})

/** Whether a commit is covered, and won't be dropped soon because of newer ones. */
export const isCovered = (trust: Trust, commit: string): boolean =>
  trust.commits.slice(0, MAX_COMMITS / 2).includes(commit)

/** Returns what the user trusts by trusting a repository: its remote, and the branches that it has now. */
export async function trustRepository(read: ReadGit, folder: string): Promise<Trust> {
  const { remote, published } = await readRemotes(read, folder)
  const tips = [...(await findCommits(read, folder, 'HEAD')), '--branches', ...published]
  const form = ['--no-walk=unsorted', `--max-count=${MAX_COMMITS}`, '--format=%H']
  const commits = await log(read, folder, ...form, ...tips)
  return { remote, commits }
}

/**
 * Returns the commit that Git would check out, and the one from which its branch was made. For HEAD, also
 * returns the one that is being merged. A remote branch can be named without its remote.
 */
export async function findCommits(read: ReadGit, folder: string, name: string): Promise<string[]> {
  // Git would take this as an option, and could write a file.
  if (name.startsWith('-')) return []
  const remote = [`refs/remotes/origin/${name}`, `--glob=refs/remotes/*/${name}`]
  const places = name === 'HEAD' ? ['HEAD', 'MERGE_HEAD'] : [`refs/heads/${name}`, name, ...remote]
  const commits = await log(read, folder, '--no-walk=unsorted', '--format=%H', ...places)
  return [...(name === 'HEAD' ? commits : commits.slice(0, 1)), ...(await findStart(folder, name))]
}

/**
 * Returns the commit from which a branch was made. If that is a stranger's, the user may have rewritten it with a
 * rebase, or reset the branch and kept the files. Leaves out copies of the project's own branches, because their
 * earlier commits may be gone from the remote.
 */
async function findStart(folder: string, name: string): Promise<string[]> {
  const repository = await findRepository(folder)
  if (!repository) return []
  const branch = name === 'HEAD' ? await readBranchFromFile(repository).catch(() => '') : name
  const file = join(repository.commonDir, 'logs/refs/heads', branch ?? '')
  const entries = await readForeignText(file).catch(() => '')
  const [, commit, reason = ''] = /^\w+ (\w+) .*\t(.*)/.exec(entries) ?? []
  return commit && !/ from (refs\/remotes\/)?(origin|upstream)\//.test(reason) ? [commit] : []
}

/**
 * Whether a commit contains the work of strangers: commits that are on no branch of the project's remote, and
 * weren't made in this repository either.
 */
export async function hasForeignCommits(
  read: ReadGit,
  repository: Repository,
  trust: Trust,
  commit: string,
): Promise<boolean> {
  const { root, gitDir } = repository
  const { remote, published, others } = await readRemotes(read, root, trust.remote)
  // After the clone of a single branch, only this file says that another one is from the same remote.
  const fetches = await readForeignText(join(gitDir, 'FETCH_HEAD')).catch(() => '')
  const fetched = fetches.split('\n').flatMap((line) => {
    const [, hash, url = ''] = /^(\w+)\t\tbranch '.*' of (.*)$/.exec(line) ?? []
    return hash && addressOf(url) === remote ? [hash] : []
  })
  const known = ['--not', ...published, ...fetched, ...trust.commits]
  const findUnknown = (...forks: string[]) =>
    log(read, root, '--format=%H %ce %ct', commit, ...known, ...forks)
  const foreign = await withoutOwnCommits(read, repository, await findUnknown(), fetches)
  if (foreign.length === 0) return false
  // Code forges add commits to the branches that the user has pushed to a fork.
  const isPush = ['--basic-regexp', '--grep-reflog=^update by push']
  const pushes = await log(read, root, '-g', ...isPush, '--format=%gD', ...others)
  const left = await findUnknown(...new Set(pushes.map((entry) => entry.replace(/@\{\d+\}$/, ''))))
  return foreign.some((each) => left.includes(each))
}

/**
 * Leaves out the commits that were made in this repository. Each has a hash, an email address and a time.
 * `fetches` lists what was fetched last.
 */
async function withoutOwnCommits(
  read: ReadGit,
  { root, commonDir }: Repository,
  commits: readonly string[],
  fetches: string,
): Promise<string[]> {
  if (commits.length === 0) return []
  // When Git makes a commit, its log gets an entry with the same address and time. `--all` also reads the logs of
  // other worktrees, which record each step of a rebase. Of the references, only include branches.
  const logs = ['--exclude=refs/[!h]*', '--all']
  const entries = await log(read, root, '-g', '--date=unix', '--format=%H %ge %gd', ...logs)
  const made = new Set(entries.map((entry) => entry.replace(/\S+@\{(\d+)\}$/, '$1')))
  const user = await read(root, ['var', 'GIT_COMMITTER_IDENT'])
  const foreign = commits.map(async (commit) => {
    const [hash = '', email, time] = commit.split(' ')
    if (made.has(commit)) return []
    if (!user.includes(`<${email}>`) || fetches.includes(hash)) return [commit]
    // The log of a deleted worktree is gone. But Git wrote the file of its commits when it made them, while
    // the file of a fetched commit is newer.
    const file = join(commonDir, 'objects', hash.slice(0, 2), hash.slice(2))
    const { mtimeMs = 0 } = (await stat(file).catch(() => undefined)) ?? {}
    return Math.abs(mtimeMs / 1000 - Number(time)) < 5 ? [] : [commit]
  })
  return (await Promise.all(foreign)).flat()
}

/**
 * Returns the address of the project's remote, and arguments that list its branches and those of other remotes.
 * If no address is trusted yet, the project's remote is `origin` or the first one.
 */
async function readRemotes(read: ReadGit, folder: string, trusted?: string) {
  const names = String.raw`^remote\..*\.(url|fetch)$`
  const settings = await read(folder, ['config', '--null', '--get-regexp', names])
  const entries = [...settings.matchAll(/remote\.(.*)\.(url|fetch)\n([^\0]*)/g)]
  const remotes = entries.flatMap(([, name, key, url = '']) =>
    key === 'url' ? [{ name, address: addressOf(url) }] : [],
  )
  const remote = trusted ?? (remotes.find(({ name }) => name === 'origin') ?? remotes[0])?.address
  // Some people also fetch all pull requests as branches of the remote.
  const withoutPulls = entries.flatMap(([, , key, refs = '']) =>
    key === 'fetch' && !/^\+?refs\/heads\//.test(refs) ? [`--exclude=${refs.replace(/^.*:/, '')}`] : [],
  )
  const branchesOf = (isOwn: boolean) =>
    remotes
      .filter(({ name, address }) => isOwn === (name === 'upstream' || address === remote))
      .flatMap(({ name }) => [...withoutPulls, `--glob=refs/remotes/${name}`])
  return { remote, published: branchesOf(true), others: branchesOf(false) }
}

/** Returns the same for each way to write an address. */
const addressOf = (url: string) => repositoryKeyOf(url) ?? url.replace(/(\.git)?\/*$/, '')

/** Lists commits. Ignores names that don't exist, and commits that Git has deleted. */
const log = async (read: ReadGit, folder: string, ...args: string[]): Promise<string[]> =>
  (await read(folder, ['log', '--ignore-missing', ...args, '--'])).split('\n').filter(Boolean)
