import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { findRepository, readBranchFromFile } from '../git/repository.ts'

/** Runs a Git command that only reads. Resolves with its output, which is empty if Git fails. */
export type ReadGit = (folder: string, args: readonly string[]) => Promise<string>

/** Remotes that belong to the project itself. All others may be anyone's fork. */
const OWN_REMOTES: ReadonlySet<string> = new Set(['origin', 'upstream'])

type LogEntry = { commit: string; message: string }
/** Matches the first entry in a branch's log, which says where the branch comes from. */
const ORIGIN = /^(branch: Created from |clone:|commit \(initial\):|(fetch|pull)\b.*: storing )/

/**
 * Matches an entry that gives an existing branch a new start by name, such as that of
 * `git switch -C review FETCH_HEAD`.
 */
const RESTART = /^(?:branch: Reset to|reset: moving to) (?!(?:HEAD|ORIG_HEAD|[\da-f]{7,64})$)([^\s~^@]+)$/

/**
 * Matches entries after which a branch still has its earlier content, or what the user has added to it. Any
 * other entry, such as that of a forced fetch, may have replaced everything.
 */
const CONTINUES =
  /^(commit|merge|pull|rebase|cherry-pick|revert|am|branch: (Created|renamed)|reset: moving to (HEAD|ORIG_HEAD|@)([~^@{]|$))/

/** `false` if the project's own people wrote the branch, and undefined if nothing says who did. */
type Contributor = string | false | undefined

/**
 * Keyed by the path of a branch: its author, with a stamp of what this depends on. Finding the author takes
 * several calls to Git, and the host needs it before each command that may run hooks.
 */
const known = new Map<string, { stamp: string; contributor: Contributor }>()

/**
 * Returns the contributor's branch that is checked out, or from which the current branch was made. That is a
 * branch from a pull request, an address, or a remote other than `origin` and `upstream`. Undefined for all
 * others.
 *
 * Which remote a branch follows proves nothing: after a push, the user's own may follow any fork.
 */
export async function contributorsBranch(
  read: ReadGit,
  folder: string,
  /** What will be checked out, if not the current branch. */
  startPoint?: string,
): Promise<string | undefined> {
  const repository = await findRepository(folder)
  if (!repository) return undefined
  const { gitDir, commonDir } = repository
  const seen = new Set<string>()
  const ask = async (...args: string[]) => (await read(folder, args)).trim()
  const lines = async (...args: string[]) => (await ask(...args)).split('\n').filter(Boolean)
  let listing: Promise<string[]> | undefined
  /** Returns all values of a setting. */
  const readSettings = async (name: string) => {
    const settings = await (listing ??= read(folder, ['config', '--null', '--list']).then((text) =>
      text.split('\0'),
    ))
    return settings.flatMap((each) => (each.startsWith(`${name}\n`) ? each.slice(name.length + 1) : []))
  }
  /** Returns the entries of a reflog, oldest first. Reads the file, which is faster than starting Git. */
  async function readLog(ref: string): Promise<LogEntry[]> {
    const file = join(ref === 'HEAD' ? gitDir : commonDir, 'logs', ref)
    const text = await readForeignText(file).catch(() => '')
    if (text === '') {
      // Some repositories store their logs in another format.
      const entries = await lines('log', '-g', '--format=%H %gs', ref, '--')
      return entries
        .toReversed()
        .map((entry) => ({ commit: entry.replace(/ .*/, ''), message: entry.replace(/^\S+ /, '') }))
    }
    return text.split('\n').flatMap((line) => {
      const [, commit, message] = /^\S+ (\S+) [^\t]*\t(.*)$/.exec(line) ?? []
      return commit && message !== undefined ? [{ commit, message }] : []
    })
  }
  const readMoves = async () =>
    (await readLog('HEAD')).flatMap(({ commit, message }) => {
      const [, from, to] = /^checkout: moving from (\S+) to (\S+)$/.exec(message) ?? []
      return from && to ? [{ from, to, commit }] : []
    })

  async function ofCheckout(): Promise<Contributor> {
    const branch =
      (await readBranchFromFile({ gitDir }).catch(() => undefined)) ??
      (await ask('symbolic-ref', '--quiet', '--short', 'HEAD'))
    if (branch) return ofBranch(branch)
    // During a rebase, this finds the branch that is being rebased.
    const last = (await readMoves()).at(-1)
    const commit = last?.commit ?? (await ask('rev-parse', '--verify', '--quiet', 'HEAD'))
    return ofName(last?.to ?? commit, commit)
  }

  /** `commit` is what the name stood for at the time. */
  async function ofName(name: string, commit?: string): Promise<Contributor> {
    const short = name.replace(/^(refs\/)?(heads|remotes)\//, '')
    // Git and the host also accept a remote branch without the name of its remote.
    const places = [`refs/heads/${short}`, `refs/remotes/${short}`, `refs/remotes/*/${short}`]
    const refs = isCommit(name) ? [] : await lines('for-each-ref', '--format=%(refname)', ...places)
    const exact = places.find((place) => refs.includes(place))
    if (exact === places[0]) return ofBranch(short)
    const usual = exact ?? refs.find((ref) => ref === `refs/remotes/origin/${short}`)
    const remotes = (usual ? [usual] : refs).filter((ref) => ref.endsWith(`/${short}`))
    if (remotes.length > 0) return (await Promise.all(remotes.map(ofRemoteBranch))).find(Boolean) ?? false
    const found = commit ?? (await ask('rev-parse', '--verify', '--quiet', `${name}^{commit}`))
    return found ? ofCommit(found) : undefined
  }

  async function ofBranch(branch: string): Promise<Contributor> {
    if (seen.has(branch)) return undefined
    const isFirst = seen.size === 0
    seen.add(branch)
    const log = await readLog(`refs/heads/${branch}`)
    const [made] = log
    if (!made) return findAuthor(branch)
    // Git deletes old entries of the log, and with them the origin of the branch. Newer commits matter then.
    const decisive = ORIGIN.test(made.message) ? made : log.at(-1)
    const restart = log.findLast(({ message }) => RESTART.test(message))
    const replaced = log
      .slice(1)
      .findLast(({ message }) => !CONTINUES.test(message) && !RESTART.test(message))
    const config = await readForeignText(join(commonDir, 'config')).catch(() => '')
    const stamp = JSON.stringify([withoutOtherBranches(config, branch), decisive, restart, replaced])
    const place = join(commonDir, 'refs/heads', branch)
    const earlier = known.get(place)
    if (earlier?.stamp === stamp) return earlier.contributor
    const author = await findAuthor(branch, made, restart)
    const contributor = !author && replaced && (await hasOthersCommits(branch)) ? branch : author
    // The search skips branches that it has already seen, so only the first result is sure to be complete.
    if (isFirst) known.set(place, { stamp, contributor })
    return contributor
  }

  /** `made` is the oldest entry in the branch's log, and `restart` the last one that gave it a new start. */
  async function findAuthor(branch: string, made?: LogEntry, restart?: LogEntry): Promise<Contributor> {
    // Nobody can push to a pull request's own ref, so a branch that follows one was fetched from there.
    const followed = await readSettings(`branch.${branch}.merge`)
    if (followed.some((ref) => !ref.startsWith('refs/heads/'))) return branch
    // Some people review all pull requests in the same branch.
    const restartedAt = RESTART.exec(restart?.message ?? '')?.[1]
    if (restart && restartedAt && (await hasOthersCommits(branch))) {
      const contributor = await ofName(restartedAt, restart.commit)
      if (contributor !== undefined) return contributor
    }
    const [noted] = await readSettings(`branch.${branch}.quorvane-source`)
    // A later fetch or pull only updates the branch.
    if (made && /^(fetch|pull)\b.*: storing /.test(made.message))
      return (await isOwnFetch(branch, made.message)) ? false : branch
    const from = /^branch: Created from (\S+)$/.exec(made?.message ?? '')?.[1]
    if (made && /^(clone|commit \(initial\)):/.test(made.message)) return false
    if (!made || !from) return noted ? ofName(noted) : (await hasOthersCommits(branch)) && branch
    if (from !== 'HEAD' && !isCommit(from)) return ofName(from, made.commit)
    if (noted) return ofName(noted, made.commit)
    const move = (await readMoves()).find(({ to }) => to === branch)
    return ofName(move?.from ?? made.commit, made.commit)
  }

  /**
   * Whether the branch has commits that neither the user made nor the project's own remotes contain. Always
   * false in repositories without such a remote, which were hardly cloned from a stranger.
   */
  async function hasOthersCommits(branch: string): Promise<boolean> {
    const remotes = [...OWN_REMOTES]
    const specs = (await Promise.all(remotes.map((remote) => readSettings(`remote.${remote}.fetch`)))).flat()
    if (specs.length === 0) return false
    // Some people fetch all pull requests into `origin`, too.
    const pulls = specs.flatMap((spec) => {
      const [source = '', target] = spec.replace(/^\+/, '').split(':')
      return target && !source.startsWith('refs/heads/') ? [`--exclude=${target}`] : []
    })
    const published = remotes.flatMap((remote) => [...pulls, `--glob=refs/remotes/${remote}`])
    const committers = await lines('log', '--format=%ce', `refs/heads/${branch}`, '--not', ...published, '--')
    const own = new Set(await readSettings('user.email'))
    return committers.some((committer) => !own.has(committer))
  }

  async function ofRemoteBranch(ref: string): Promise<Contributor> {
    const name = ref.slice('refs/remotes/'.length)
    return (await isOwnRef(name.replace(/\/.*$/, ''), ref)) ? false : name
  }

  /** A commit without a name is the project's own if one of its branches contains the commit. */
  async function ofCommit(commit: string): Promise<Contributor> {
    const containing = (...places: string[]) =>
      lines('for-each-ref', `--contains=${commit}`, '--format=%(refname)', ...places)
    for (const ref of await containing(...[...OWN_REMOTES].map((remote) => `refs/remotes/${remote}`)))
      if ((await ofRemoteBranch(ref)) === false) return false
    let contributor: Contributor
    for (const ref of await containing('refs/heads')) {
      const found = await ofBranch(ref.slice('refs/heads/'.length))
      if (found === false) return false
      contributor ??= found
    }
    return contributor ?? commit.slice(0, 12)
  }

  /**
   * Whether the fetch that created a branch took one of the project's own. The reflog has the whole command,
   * such as `fetch origin pull/12/head:fix`.
   */
  async function isOwnFetch(branch: string, message: string): Promise<boolean> {
    const [, remote = '', ...specs] = message
      .replace(/: [^:]*$/, '')
      .split(' ')
      .filter((word) => !word.startsWith('-'))
    if (!OWN_REMOTES.has(remote)) return false
    const spec = specs.find((each) => each.replace(/^.*:(refs\/heads\/)?/, '') === branch)
    if (!spec) return isOwnRef(remote, `refs/heads/${branch}`)
    const from = spec.replace(/^\+|:.*$/g, '')
    const copy = `refs/remotes/${remote}/${from}`
    return (
      from.startsWith('refs/heads/') ||
      ((await isOwnRef(remote, copy)) && (await lines('for-each-ref', copy)).length > 0)
    )
  }

  /** Whether the settings of an own remote say that this ref is a copy of one of its branches. */
  async function isOwnRef(remote: string, ref: string): Promise<boolean> {
    if (!OWN_REMOTES.has(remote)) return false
    const sources = (await readSettings(`remote.${remote}.fetch`)).flatMap((spec) => {
      const [source = '', target = ''] = spec.replace(/^\+/, '').split(':')
      const [start = '', end] = target.split('*')
      if (end === undefined) return target === ref ? [source] : []
      const isMeant = ref.startsWith(start) && ref.endsWith(end) && ref.length >= target.length
      return isMeant ? [source.replace('*', () => ref.slice(start.length, ref.length - end.length))] : []
    })
    return sources.length > 0 && sources.every((source) => source.startsWith('refs/heads/'))
  }

  const isCheckedOut = startPoint === undefined || startPoint === 'HEAD'
  return (await (isCheckedOut ? ofCheckout() : ofName(startPoint))) || undefined
}

const isCommit = (name: string) => /^[\da-f]{40,64}$/.test(name)

/** Leaves out the settings of other branches, which change each time that the host creates a worktree. */
function withoutOtherBranches(config: string, branch: string): string {
  const name = `"${branch.replaceAll('"', String.raw`\"`)}"]`
  const sections = config.split(/^\s*(?=\[)/m)
  return sections.filter((text) => !/^\[branch /i.test(text) || text.includes(name)).join('')
}
