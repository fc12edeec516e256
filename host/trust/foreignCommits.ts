import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { repositoryKeyOf } from '../../renderer/contracts/wire/gitRemote.ts'
import { readForeignText } from '../files/readForeignFile.ts'
import { findRepository, readBranchFromFile, type Repository } from '../git/repository.ts'

/** Runs a Git command that only reads. Resolves with its output, or undefined if Git fails. */
export type ReadGit = (folder: string, args: readonly string[]) => Promise<string | undefined>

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

/** Whether the user's trust covers a commit. False if newer ones will soon replace the commit in the list. */
export const isCovered = (trust: Trust, commit: string): boolean =>
  trust.commits.slice(0, MAX_COMMITS / 2).includes(commit)

/** Returns what the user trusts by trusting a repository: its remote, and the branches that it has now. */
export async function trustRepository(read: ReadGit, folder: string): Promise<Trust> {
  const { remote, published } = await readRemotes(read, folder)
  const tips = [...(await findCommits(read, folder, 'HEAD')), '--branches', ...published]
  // Git ignores `--no-walk` if a limit follows.
  const form = [`--max-count=${MAX_COMMITS}`, '--no-walk=unsorted', '--format=%H']
  const commits = await log(read, folder, ...form, ...tips)
  return { remote, commits: commits ?? [] }
}

/** Returns the address of the project's remote, or undefined if there is none. */
export const findProjectAddress = async (read: ReadGit, folder: string): Promise<string | undefined> =>
  (await readRemotes(read, folder)).remote

/** Returns the names of the project's remotes: its own, and the original if the user works in a fork. */
export const findProjectRemotes = async (read: ReadGit, folder: string): Promise<string[]> =>
  (await readRemotes(read, folder)).projects

/**
 * Returns the commit that Git would check out, and the one from which its branch was made. For HEAD, also
 * returns the one that is being merged. A remote branch can be named without its remote.
 */
export async function findCommits(read: ReadGit, folder: string, name: string): Promise<string[]> {
  // Git would take this as an option, and could write a file.
  if (name.startsWith('-')) return []
  const remote = [`refs/remotes/origin/${name}`, `--glob=refs/remotes/*/${name}`]
  const places = name === 'HEAD' ? ['HEAD', 'MERGE_HEAD'] : [`refs/heads/${name}`, name, ...remote]
  const commits = (await log(read, folder, '--no-walk=unsorted', '--format=%H', ...places)) ?? []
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
 * Returns the work of strangers that a commit contains, newest first: commits that are on no branch of the
 * project's remote, and weren't made in this repository either.
 */
export async function findForeignCommits(
  read: ReadGit,
  repository: Repository,
  trust: Trust,
  commit: string,
): Promise<string[]> {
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
  const unknown = await findUnknown()
  // If Git fails, nobody has checked the commit.
  if (!unknown) return [commit]
  const foreign = await withoutOwnCommits(read, repository, unknown, fetches)
  if (foreign.length === 0) return []
  const ownBranches = await findOwnForkBranches(read, repository, others)
  const left = new Set((await findUnknown(...ownBranches)) ?? foreign)
  return foreign.flatMap((each) => (left.has(each) ? each.split(' ', 1) : []))
}

const MAX_DESCRIBED = 5
const MAX_TEXT = 200

/** Describes the first commits, and counts the others. The texts are untrusted. */
export async function describeCommits(read: ReadGit, folder: string, commits: readonly string[]) {
  const form = ['--no-walk=unsorted', '--format=%an%x00%s']
  const texts = await log(read, folder, ...form, ...commits.slice(0, MAX_DESCRIBED))
  const newest = texts?.map((text) => {
    const [author = '', subject = ''] = text.split('\0').map((part) => part.slice(0, MAX_TEXT))
    return { subject, author }
  })
  return newest && { newest, others: commits.length - newest.length }
}

/**
 * Returns the branches that the user has created in a fork by pushing them. Code forges add commits to these. A
 * contributor's own branch isn't one of them, even if the user has pushed a fix to it.
 */
async function findOwnForkBranches(
  read: ReadGit,
  { root, commonDir }: Repository,
  others: readonly string[],
): Promise<string[]> {
  const isPush = ['--basic-regexp', '--grep-reflog=^update by push']
  const pushes = (await log(read, root, '-g', ...isPush, '--format=%gD', ...others)) ?? []
  const pushed = [...new Set(pushes.map((entry) => entry.replace(/@\{\d+\}$/, '')))]
  const logs = pushed.map((ref) => readForeignText(join(commonDir, 'logs', ref)).catch(() => ''))
  const wereCreated = (await Promise.all(logs)).map((text) => /^0+ .*\tupdate by push$/m.test(text))
  return pushed.filter((_, index) => wereCreated[index])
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
  const entries = (await log(read, root, '-g', '--date=unix', '--format=%H %ge %gd %gs', ...logs)) ?? []
  const made = new Set(
    entries.flatMap((entry) => {
      const [, commit, time, reason = ''] = /^(\S+ \S+) \S+@\{(\d+)\} (.*)$/.exec(entry) ?? []
      return MAKES_COMMIT.test(reason) ? [`${commit} ${time}`] : []
    }),
  )
  const user = (await read(root, ['var', 'GIT_COMMITTER_IDENT'])) ?? ''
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
 * Matches log entries of commits that Git has made itself. All others may have moved a branch to a commit that
 * already existed. A stranger's server can make one in the very second of its pull, and in the user's name.
 */
const MAKES_COMMIT =
  /^(commit|am|cherry-pick|revert)\b(?!: fast-forward$)|^(rebase|pull)\b[^:]* \((pick|reword|edit|squash|fixup|continue|merge)\): |: Merge made by /

/**
 * Returns the address of the project's remote, the names of all remotes that are the project's, and arguments that
 * list their branches and those of other remotes. If no address is trusted yet, the project's remote is `origin` or
 * the first one.
 */
async function readRemotes(read: ReadGit, folder: string, trusted?: string) {
  const names = String.raw`^(remote\..*\.(url|fetch|gh-resolved)|branch\..*\.(remote|merge))$`
  const settings = (await read(folder, ['config', '--null', '--get-regexp', names])) ?? ''
  const entries = [...settings.matchAll(/(?:^|\0)(?:remote|branch)\.(.*)\.(\S+)\n([^\0]*)/g)]
  const valuesOf = (wanted: string) =>
    entries.flatMap(([, name = '', key, value = '']) => (key === wanted ? [{ name, value }] : []))
  const remotes = valuesOf('url').map(({ name, value }) => ({ name, address: addressOf(value) }))
  const usual = remotes.find(({ name }) => name === 'origin') ?? remotes[0]
  const remote = trusted ?? usual?.address

  // In the clone of the user's fork, the remote of the original may have any name. The main branch follows its
  // main branch, or the user has chosen it in `gh`.
  const main = await readMainBranch(folder, usual?.name)
  const ofMain = (key: string) => valuesOf(key).find(({ name }) => name === main)?.value
  const followed = ofMain('merge') === `refs/heads/${main}` ? ofMain('remote') : undefined
  const chosen = valuesOf('gh-resolved').find(({ value }) => value === 'base')?.name
  const originals = new Set(['upstream', followed, chosen].filter((name) => name !== usual?.name))

  // Some people also fetch all pull requests as branches of the remote.
  const withoutPulls = valuesOf('fetch').flatMap(({ value }) =>
    /^\+?refs\/heads\//.test(value) ? [] : [`--exclude=${value.replace(/^.*:/, '')}`],
  )
  const projects = remotes.filter(({ name, address }) => originals.has(name) || address === remote)
  const others = remotes.filter((each) => !projects.includes(each))
  const branchesOf = (from: typeof remotes) =>
    from.flatMap(({ name }) => [...withoutPulls, `--glob=refs/remotes/${name}`])
  return {
    remote,
    projects: projects.map(({ name }) => name),
    published: branchesOf(projects),
    others: branchesOf(others),
  }
}

/** Returns the name of a remote's main branch. Undefined if there is none. */
async function readMainBranch(folder: string, remote = ''): Promise<string | undefined> {
  const repository = await findRepository(folder)
  const file = repository && join(repository.commonDir, 'refs/remotes', remote, 'HEAD')
  const head = file === undefined ? '' : await readForeignText(file).catch(() => '')
  return head.trim().split(`refs/remotes/${remote}/`)[1]
}

/** Returns the same text for all ways to write an address. */
const addressOf = (url: string) => repositoryKeyOf(url) ?? url.replace(/(\.git)?\/*$/, '')

/**
 * Lists commits, or returns undefined if Git fails. Ignores names that don't exist, and commits that Git has
 * deleted.
 */
const log = async (read: ReadGit, folder: string, ...args: string[]): Promise<string[] | undefined> =>
  (await read(folder, ['log', '--ignore-missing', ...args, '--']))?.split('\n').filter(Boolean)
