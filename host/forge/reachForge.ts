import * as z from 'zod'
import type { PrAccount } from '../../renderer/contracts/records/git/pullRequest.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isSamePath } from '../files/hostPath.ts'
import { git } from '../git/git.ts'
import { readTracking } from '../git/readHead.ts'
import { describeRemote, mainRemote, readRemotes } from '../git/remotes.ts'
import { findRepository, requireRepository } from '../git/repository.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { callForge, type ForgeCall, forgeRefusal, isForgeRefusal, mayBeHidden } from './callForge.ts'
import { accountEnvironment, activeLogin, findGh, forgetLogins, listAccounts, requireGh } from './gh.ts'

export type ForgeRequest = {
  projectLocation: ProjectLocation
  /**
   * The repository and account in the `source` of a pull request. If omitted, the repository comes from the
   * project's remotes, and the account from the project's settings or `gh`.
   */
  forgeRepository?: string | undefined
  forgeAccount?: { host: string; login: string } | undefined
  /** If set, the remote of this branch is used instead of the project's default one. */
  branch?: string | undefined
}

export type RemoteRepository = { remote: string; owner: string; name: string }

/** A repository on a code forge, determined by a project's remotes, with the functions to query it. */
export type ForgeReach = ForgeCall & {
  folder: string
  /**
   * The name of the Git remote for this repository. If the clone only has a remote for the user's fork, that
   * one.
   */
  remote: string
  owner: string
  name: string
  /** The user's fork, if branches are pushed there. */
  fork?: RemoteRepository | undefined
  /** The repository of each local branch that is pushed to an additional remote. */
  branches: ReadonlyMap<string, RemoteRepository>
  /** `<owner>/<name>`. */
  repository: string
  account: PrAccount
  /**
   * Returns the repository from which this one was forked, or undefined if the user has already chosen a
   * repository for pull requests.
   */
  findParent(): Promise<ForgeReach | undefined>
}

/**
 * Finds the project's repository on its forge. Set `isBackground` for background requests,
 * which let all others go first.
 */
export async function reachForge(
  host: HostContext,
  request: ForgeRequest,
  isBackground = false,
): Promise<ForgeReach> {
  const folder = locationHostPath(request.projectLocation)
  const remotes = await findRemotes(folder, request.branch)
  const { hostname, platform } = remotes.reached
  // `gh` only works with GitHub, so don't ask users of GitLab, for example, to install it or to sign in.
  // Companies also run GitHub on hosts of their own, whose platform is unknown.
  if (platform !== 'github' && platform !== hostname) refuseWithoutForge()
  const program = requireGh(host)

  const chosen = request.forgeAccount ?? (await accountOfProject(host, folder, hostname))
  if (chosen && chosen.host !== hostname)
    refuse('forge_host_mismatch', "This repository isn't on the chosen account's host.")
  const active = await activeLogin(program, hostname)
  const { owner, name } = remotes.reached
  const readerKey = JSON.stringify([program, hostname, active, owner, name])
  const lastLook = knownReaders.get(readerKey)
  const known = lastLook && Date.now() - lastLook.lookedAt < LOOK_AGAIN_MS ? lastLook : undefined
  const login = chosen?.login ?? known?.login ?? active
  if (!login) throw forgeRefusal('signedOut')

  const account: PrAccount = { forge: 'github', host: hostname, login }
  const callAs = async (who: string) => {
    const isActive = who === active
    const env = isActive
      ? { GH_HOST: hostname }
      : await accountEnvironment(program, { ...account, login: who })
    return callForge(program, env, isBackground)
  }
  let current = await callAs(login).catch((error: unknown) => {
    knownReaders.delete(readerKey)
    throw error
  })

  /**
   * Retries with another signed-in account if the repository is hidden from the active one. Users with a work
   * and a private account often see each repository with only one of them.
   */
  const ask = async <Answer>(work: (call: ForgeCall) => Promise<Answer>): Promise<Answer> => {
    try {
      return await work(current)
    } catch (error) {
      if (isForgeRefusal(error, 'signedOut')) forgetLogins()
      if (chosen || login !== active || known || !mayBeHidden(error)) throw error
      const reader = await findReader(program, { host: hostname, login }, remotes.reached, callAs).catch(
        () => {
          throw error
        },
      )
      knownReaders.set(readerKey, { login: reader, lookedAt: Date.now() })
      if (!reader) throw error
      account.login = reader
      current = await callAs(reader)
      return work(current)
    }
  }
  const call: ForgeCall = {
    query: (...args) => ask(({ query }) => query(...args)),
    rest: (...args) => ask(({ rest }) => rest(...args)),
  }
  const place = await chooseRepository(remotes, call, request.forgeRepository)
  const reachOf = async ({ remote, owner, name, fork }: Found): Promise<ForgeReach> => ({
    folder,
    remote,
    owner,
    name,
    fork,
    branches: fork ? new Map() : await findBranchesElsewhere(folder, remotes, remote, call),
    repository: `${owner}/${name}`,
    account,
    ...call,
    async findParent() {
      const parent = fork || remotes.told ? undefined : await parentOf(place, call)
      if (!parent) return undefined
      const others = remotes.all.filter((one) => one?.hostname === hostname && one.remote !== parent.remote)
      const named = await Promise.all(others.flatMap((one) => (one ? [underPresentName(one, call)] : [])))
      const theirs = named.find((one) => isSameRepository(one, parent))
      return reachOf({ ...parent, remote: theirs?.remote ?? parent.remote })
    },
  })
  return reachOf(place)
}

/**
 * Returns the account that the user chose for the project. Finds the project by its repository instead of its
 * folder, because worktrees are in other folders.
 */
export async function accountOfProject({ catalog }: HostContext, folder: string, hostname: string) {
  const { commonDir } = await requireRepository(folder)
  for (const { location, ghAccount } of catalog.projects()) {
    if (ghAccount?.host !== hostname) continue
    const repository = await findRepository(locationHostPath(location))
    if (repository && isSamePath(repository.commonDir, commonDir)) return ghAccount
  }
  return undefined
}

/**
 * Whether the project may have pull requests. Also true for github.com while the user is signed out, so that
 * the client can ask for the sign-in instead of hiding them.
 */
export async function hasForge(host: HostContext, folder: string): Promise<boolean> {
  const program = findGh(host)
  const found = program && (await findRemotes(folder).catch(() => undefined))
  if (!program || !found) return false
  const { hostname } = found.reached
  return hostname === 'github.com' || (await activeLogin(program, hostname)) !== undefined
}

/**
 * For each repository that is hidden from the active account, another account that can see it, or undefined
 * if none can. Expires, since permissions change.
 */
const knownReaders = new Map<string, { login: string | undefined; lookedAt: number }>()
const LOOK_AGAIN_MS = 5 * 60_000

/**
 * Returns another account that can see the repository if the active one can't. Throws if that is uncertain,
 * for instance without a connection, so that nothing is sent under the wrong account.
 */
async function findReader(
  program: string,
  active: { host: string; login: string },
  { owner, name }: RemoteRepository,
  callAs: (login: string) => Promise<ForgeCall>,
): Promise<string | undefined> {
  const sees = (login: string) =>
    callAs(login)
      .then(({ query }) => query(SEES, { owner, name }, z.unknown()))
      .then(
        () => true,
        (error: unknown) => {
          if (mayBeHidden(error)) return false
          throw error
        },
      )
  if (await sees(active.login)) return undefined
  for (const { host, login } of await listAccounts(program)) {
    if (host !== active.host || login === active.login) continue
    if (await sees(login).catch(() => false)) return login
  }
  return undefined
}

const SEES = `query($owner: String!, $name: String!) { repository(owner: $owner, name: $name) { id } }`

/**
 * Whether an error of `reachForge` means that the project simply isn't on a supported code forge: its folder
 * has no repository or is missing, or no remote leads to such a forge.
 */
export const isWithoutForge = (error: unknown): boolean =>
  error instanceof HostError && ['not_a_repository', 'forge_no_remote'].includes(error.code)

type Remotes = {
  /** The repository to which the branch is pushed, or else the project's default one. */
  reached: Found
  /** The repository that the user chose for pull requests with `gh repo set-default`. */
  told: Found | undefined
  /** The project's default repository. Only set if the branch is pushed to another one. */
  usual: Found | undefined
  all: (Found | undefined)[]
}

async function findRemotes(folder: string, branch?: string): Promise<Remotes> {
  const remotes = await readRemotes(await requireRepository(folder))
  const { tracking } = branch ? await readTracking(folder, branch) : { tracking: '' }
  const [followed, usual] = [tracking, ''].map((start) => {
    const remote = mainRemote(remotes, start)
    return remote && repositoryBehind(remote)
  })
  const place =
    branch && remotes.length > 1 ? (await remotesOfBranches(folder, branch)).get(branch) : undefined
  const pushed = remotes.filter(({ name }) => name === place).map(repositoryBehind)[0]
  const reached =
    (pushed?.hostname === usual?.hostname ? pushed : undefined) ?? followed ?? refuseWithoutForge()
  const isOther = (one: Found | undefined) =>
    one?.hostname === reached.hostname && !isSameRepository(one, reached)
  return {
    reached,
    told: remotes.map(baseBehind).find((one) => one?.hostname === reached.hostname),
    usual: isOther(usual) ? usual : undefined,
    all: remotes.map(repositoryBehind),
  }
}

/** Maps every local branch, or only the given one, to its remote. */
async function remotesOfBranches(folder: string, only?: string): Promise<Map<string, string>> {
  const fields = ['refname', 'upstream:remotename', 'upstream:remoteref', 'push:remotename']
  const format = `--format=${fields.map((field) => `%(${field})`).join('%00')}`
  const places = only ? [`refs/heads/${only}`, `refs/remotes/*/${only}`] : ['refs/heads', 'refs/remotes']
  const refs = (await git(folder, ['for-each-ref', format, ...places]))
    .split('\n')
    .map((line) => line.split('\0'))
  const names = new Set(refs.map(([ref]) => ref))
  return new Map(
    refs.flatMap(([ref = '', followed = '', theirs, to = '']) => {
      const branch = /^refs\/heads\/(.+)/.exec(ref)?.[1]
      if (branch === undefined) return []
      // A branch that was created from another one may still track the remote of that branch, although it was
      // pushed to a different remote. Prefer the remote to which it was pushed.
      const isPushed = theirs !== ref && names.has(`refs/remotes/${to}/${branch}`)
      return [[branch, isPushed ? to : followed] as const]
    }),
  )
}

async function findBranchesElsewhere(
  folder: string,
  { reached, all }: Remotes,
  usual: string,
  call: ForgeCall,
): Promise<ReadonlyMap<string, RemoteRepository>> {
  const others = all.filter((one) => one?.hostname === reached.hostname && one.remote !== usual)
  if (others.length === 0) return new Map()
  const places = [...(await remotesOfBranches(folder))]
  const followed = others.filter((one) => places.some(([, remote]) => remote === one?.remote))
  const named = await Promise.all(followed.flatMap((one) => (one ? [underPresentName(one, call)] : [])))
  return new Map(
    places.flatMap(([branch, remote]) => {
      const repository = named.find((one) => one.remote === remote)
      return repository ? [[branch, repository] as const] : []
    }),
  )
}

async function chooseRepository(
  { reached, told, usual, all }: Remotes,
  call: ForgeCall,
  wanted: string | undefined,
): Promise<Found> {
  // Find the repository for pull requests from a fork. The user may have chosen it in `gh`. Otherwise, if the
  // project is a clone of the original to which the user has added their fork, use the original. A clone of
  // the fork itself must not send anything to the original unasked.
  const base = told ?? (usual && (await isForkOf(usual, reached, call)) ? usual : undefined)
  const ofFork =
    base && !isSameRepository(base, reached)
      ? { ...base, fork: await underPresentName(reached, call) }
      : undefined
  if (!wanted) return ofFork ?? reached
  const isWanted = (one: Found | undefined) => one && `${one.owner}/${one.name}` === wanted
  const parent = async () => {
    const found = await parentOf(reached, call)
    return isWanted(found) ? found : undefined
  }
  return (
    [ofFork, reached, ...all].find(isWanted) ??
    (await parent()) ??
    refuse(
      'forge_repository_changed',
      'This project now belongs to another repository. Reload its pull requests.',
    )
  )
}

const NAMES = `query($owner: String!, $name: String!) {
  repository(owner: $owner, name: $name) { nameWithOwner parent { nameWithOwner } }
}`
const NamesSchema = z.object({
  repository: z.object({
    nameWithOwner: z.string(),
    parent: z.object({ nameWithOwner: z.string() }).nullable(),
  }),
})
type Names = z.infer<typeof NamesSchema>['repository']

/**
 * The repositories' current names on the forge. Cached because windows poll constantly, while names hardly
 * ever change.
 */
const knownNames = new Map<string, Names>()

async function namesOf({ hostname, owner, name }: Found, { query }: ForgeCall): Promise<Names> {
  const key = `${hostname}/${owner}/${name}`
  const names = knownNames.get(key) ?? (await query(NAMES, { owner, name }, NamesSchema)).repository
  knownNames.set(key, names)
  return names
}

/**
 * When the forge last didn't find a repository, so that it isn't asked each time. Remotes of deleted forks
 * often stay in the clone.
 */
const missedAt = new Map<string, number>()

/**
 * Returns the repository with its current name. If it was renamed after it was cloned, the remote still has
 * the former name, which the forge redirects.
 */
async function underPresentName(one: Found, call: ForgeCall): Promise<Found> {
  const key = `${one.hostname}/${one.owner}/${one.name}`
  if (Date.now() - (missedAt.get(key) ?? -Infinity) < LOOK_AGAIN_MS) return one
  const names = await namesOf(one, call).catch((error: unknown) => {
    if (mayBeHidden(error)) missedAt.set(key, Date.now())
    return undefined
  })
  const [owner, name] = names?.nameWithOwner.split('/') ?? []
  return owner && name ? { ...one, owner, name } : one
}

async function isForkOf(base: Found, fork: Found, call: ForgeCall): Promise<boolean> {
  const parent = await parentOf(fork, call)
  return parent !== undefined && isSameRepository(parent, await underPresentName(base, call))
}

/** Returns the parent of a fork, together with the fork that holds the user's branches. */
async function parentOf(fork: Found, call: ForgeCall): Promise<Found | undefined> {
  const [owner, name] = (await namesOf(fork, call)).parent?.nameWithOwner.split('/') ?? []
  return owner && name ? { ...fork, owner, name, fork: await underPresentName(fork, call) } : undefined
}

type Found = RemoteRepository & { hostname: string; platform: string; fork?: RemoteRepository }

/** Names on the forge are case-insensitive. */
const isSameRepository = (one: RemoteRepository, other: RemoteRepository) =>
  `${one.owner}/${one.name}`.toLowerCase() === `${other.owner}/${other.name}`.toLowerCase()

function baseBehind(remote: {
  name: string
  url: string
  fullUrl?: string
  ghResolved?: string
}): Found | undefined {
  const behind = remote.ghResolved && repositoryBehind(remote)
  if (!behind || remote.ghResolved === 'base') return behind || undefined
  const [owner, name] = remote.ghResolved!.split('/').slice(-2)
  return owner && name ? { ...behind, owner, name } : undefined
}

function repositoryBehind(remote: { name: string; url: string; fullUrl?: string }): Found | undefined {
  const described = describeRemote(remote)
  if (!described) return undefined
  const { url, platform, owner, repo: name } = described
  return { remote: remote.name, owner, name, hostname: new URL(url).hostname, platform }
}

const refuseWithoutForge = (): never =>
  refuse('forge_no_remote', 'This repository has no remote on a code forge. Add one, then try again.')

export function refuse(code: string, message: string): never {
  throw new HostError(422, code, message)
}
