import type { PrAccount } from '../../renderer/contracts/records/git/pullRequest.ts'
import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { isSamePath } from '../files/hostPath.ts'
import { readTracking } from '../git/readHead.ts'
import { describeRemote, mainRemote, readRemotes } from '../git/remotes.ts'
import { requireRepository } from '../git/repository.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { callForge, type ForgeCall, forgeRefusal, isForgeRefusal } from './callForge.ts'
import { accountEnvironment, activeLogin, findGh, forgetLogins, requireGh } from './gh.ts'

export type ForgeRequest = {
  projectLocation: ProjectLocation
  /** With the account as the client knows a pull request's source. Absent: found out by the project's remote. */
  forgeRepository?: string | undefined
  forgeAccount?: { host: string; login: string } | undefined
  /** Its own remote counts before the usual one. */
  branch?: string | undefined
}

export type RemoteRepository = { remote: string; owner: string; name: string }

/** The repository on a forge that a project's remote names, and the way to ask about it. */
export type ForgeReach = ForgeCall & {
  folder: string
  /** The git remote that leads there. */
  remote: string
  owner: string
  name: string
  /** Where the user's branches are pushed, when that is a fork. */
  fork?: RemoteRepository | undefined
  /** `<owner>/<name>`. */
  repository: string
  account: PrAccount
}

/** `isPatient`: nobody waits for what is asked, so it lets everything else go first. */
export async function reachForge(
  host: HostContext,
  request: ForgeRequest,
  isPatient = false,
): Promise<ForgeReach> {
  const folder = locationHostPath(request.projectLocation)
  const { remote, owner, name, hostname, fork } = await findRemote(folder, request)
  const program = requireGh(host)

  const ofProject = host.catalog
    .projects()
    .find(({ location }) => isSamePath(locationHostPath(location), folder))
  const chosen = request.forgeAccount ?? ofProject?.ghAccount
  if (chosen && chosen.host !== hostname)
    refuse('forge_host_mismatch', "This repository isn't on the chosen account's host.")
  const active = await activeLogin(program, hostname)
  const login = chosen?.login ?? active
  if (!login) throw forgeRefusal('signedOut')

  const account = { host: hostname, login }
  const env = login === active ? { GH_HOST: hostname } : await accountEnvironment(program, account)
  const call = callForge(program, env, isPatient)
  return {
    folder,
    remote,
    owner,
    name,
    fork,
    repository: `${owner}/${name}`,
    account: { forge: 'github', ...account },
    query: (...args) => call.query(...args).catch(noteSignOut),
    rest: (...args) => call.rest(...args).catch(noteSignOut),
  }
}

/** Whether to look for pull requests at all. Somebody who is signed out is told so, and doesn't lose sight of them. */
export async function hasForge(host: HostContext, folder: string): Promise<boolean> {
  const program = findGh(host)
  const found = program && (await findRemote(folder, {}).catch(() => undefined))
  if (!program || !found) return false
  return found.hostname === 'github.com' || (await activeLogin(program, found.hostname)) !== undefined
}

function noteSignOut(error: unknown): never {
  if (isForgeRefusal(error, 'signedOut')) forgetLogins()
  throw error
}

async function findRemote(
  folder: string,
  { branch, forgeRepository }: Pick<ForgeRequest, 'branch' | 'forgeRepository'>,
) {
  const remotes = await readRemotes(await requireRepository(folder))
  const { tracking } = branch ? await readTracking(folder, branch) : { tracking: '' }
  const main = mainRemote(remotes, tracking)
  const reached = main && repositoryBehind(main)
  if (!reached)
    refuse('forge_no_remote', 'This repository has no remote on a code forge. Add one, then try again.')
  // A clone of a fork mostly sends its pull requests elsewhere, and `gh` has asked the user where.
  const base = remotes.map(baseBehind).find((one) => one?.hostname === reached.hostname)
  const ofFork = base && !isSameRepository(base, reached) ? { ...base, fork: reached } : undefined
  if (!forgeRepository) return ofFork ?? reached
  const known = [ofFork, reached, ...remotes.map(repositoryBehind)]
  return (
    known.find((one) => one && `${one.owner}/${one.name}` === forgeRepository) ??
    refuse(
      'forge_repository_changed',
      'This project now belongs to another repository. Reload its pull requests.',
    )
  )
}

type Found = RemoteRepository & { hostname: string; fork?: RemoteRepository }

/** The forge takes names in any case. */
const isSameRepository = (one: RemoteRepository, other: RemoteRepository) =>
  `${one.owner}/${one.name}`.toLowerCase() === `${other.owner}/${other.name}`.toLowerCase()

function baseBehind(remote: { name: string; url: string; ghResolved?: string }): Found | undefined {
  const behind = remote.ghResolved && repositoryBehind(remote)
  if (!behind || remote.ghResolved === 'base') return behind || undefined
  const [owner, name] = remote.ghResolved!.split('/').slice(-2)
  return owner && name ? { ...behind, owner, name } : undefined
}

function repositoryBehind(remote: { name: string; url: string }): Found | undefined {
  const described = describeRemote(remote)
  if (!described) return undefined
  const { url, owner, repo: name } = described
  return { remote: remote.name, owner, name, hostname: new URL(url).hostname }
}

export function refuse(code: string, message: string): never {
  throw new HostError(422, code, message)
}
