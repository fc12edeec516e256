import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { locationHostPath } from '../../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../../renderer/contracts/records/projects/project.ts'
import type { Thread } from '../../../renderer/contracts/records/threads/thread.ts'
import { isSamePath } from '../../files/hostPath.ts'
import { hasBranch } from '../../git/branches.ts'
import { checkRef, checkRemote } from '../../git/checkNames.ts'
import { git, runGit } from '../../git/git.ts'
import { ownWorktreeRoot } from '../../git/ownWorktreeRoot.ts'
import { requireRepository } from '../../git/repository.ts'
import { runProjectScript } from '../../git/runProjectScript.ts'
import { addWorktree, listWorktrees } from '../../git/worktrees.ts'
import type { HostContext } from '../../hostContext.ts'
import { placeIfTrusted } from '../../trust/trustedPlace.ts'
import { HostError } from '../../http/hostError.ts'
import { readPushedNames } from '../pushedNames.ts'

/** The time limit of the setup script in a new worktree. After that, the agent starts anyway. */
const SETUP_LIMIT_MS = 10 * 60_000
/** A file in the worktree's Git folder that exists until the setup script has finished. */
const SETUP_MARK = 'quorvane-setup'
/** A file in the worktree's Git folder that permanently marks worktrees created to watch a pull request. */
const MADE_MARK = 'quorvane-watch'

/** Finds the worktree in which a remote branch is checked out. The local branch may have another name. */
export async function findCheckout(project: Project, headBranch: string) {
  const folder = locationHostPath(project.location)
  const [worktrees, names] = await Promise.all([listWorktrees(folder), readPushedNames(folder)])
  return worktrees.find(({ branch }) => branch === headBranch || names.get(branch) === headBranch)
}

/**
 * Returns where an agent can work on the branch: in its existing checkout, or else in a new worktree. The
 * result has no `worktreePath` if the branch is checked out in the project's own folder.
 */
export async function checkoutOfBranch(
  host: Pick<HostContext, 'catalog' | 'settings'>,
  project: Project,
  { remote, headBranch, signal }: { remote: string; headBranch: string; signal: AbortSignal },
): Promise<Pick<Thread, 'worktreePath' | 'worktreeBranch'> & { isSetupFailed?: boolean }> {
  const branch = checkRef(headBranch)
  const known = await findCheckout(project, branch)
  const name = known?.branch ?? branch
  const folder = locationHostPath(project.location)
  if (known || (await hasBranch(folder, name))) await requireAllPushed(folder, { remote, branch, name })
  if (known) await requireNoEdits(host, project, known)
  if (known?.isMain) return {}
  const path = known?.path ?? (await createWorktree(host, project, { remote, branch }))
  const place = { worktreePath: path, worktreeBranch: name }
  const setupScript = project.scripts?.setupScript
  // This file exists until the setup script has finished. If it is still there, a restart of the host has
  // interrupted the script, so run the script again.
  const mark = join((await requireRepository(path)).gitDir, SETUP_MARK)
  if (!setupScript?.trim() || (known && !existsSync(mark))) return place
  writeFileSync(mark, '')
  const cwd = await placeIfTrusted(path)
  // The agent isn't started either. Its unsent message then asks the user whether they trust the files.
  if (!cwd) return { ...place, isSetupFailed: true }
  const isSetUp = await runProjectScript(setupScript, {
    cwd,
    limitMs: SETUP_LIMIT_MS,
    windowsShellPath: host.settings.read().windowsInternalShellPath,
    signal,
  })
  if (!signal.aborted) rmSync(mark, { force: true })
  return { ...place, isSetupFailed: !isSetUp }
}

/**
 * Throws if the checkout has uncommitted changes. The user may still be editing there, and the agent would
 * commit these changes as its own. Untracked files don't count, since many are never committed. Worktrees of
 * threads are exempt: most of their changes are by an earlier agent, and would keep all later agents from
 * working there.
 */
async function requireNoEdits(
  { catalog }: Pick<HostContext, 'catalog'>,
  project: Project,
  { path, root, isMain }: { path: string; root: string; isMain: boolean },
): Promise<void> {
  const isThere = ({ worktreePath }: Thread) => worktreePath !== undefined && isSamePath(worktreePath, path)
  if (!isMain && ((await isMadeHere(root)) || catalog.threadsOf(project.id).some(isThere))) return
  if (!(await hasEdits(root))) return
  const message = `Files on this branch have uncommitted changes in ${root}, and an agent could mistake them for its own. Commit or discard them first.`
  throw new HostError(409, 'uncommitted_changes', message)
}

const isMadeHere = async (root: string) => existsSync(join((await requireRepository(root)).gitDir, MADE_MARK))

const hasEdits = async (root: string) =>
  (await git(root, ['status', '--porcelain', '--untracked-files=no', '--ignore-submodules=dirty'])) !== ''

/**
 * Throws if the branch has commits or changes on this machine that an automatic merge would leave out. For a
 * manual merge, the client asks the user about them instead.
 *
 * Worktrees that the host has created to watch the pull request may have uncommitted changes, because their
 * setup can leave some.
 */
export async function requireNothingLeftOut(
  project: Project,
  { remote, headBranch }: { remote: string; headBranch: string },
): Promise<void> {
  const branch = checkRef(headBranch)
  const checkout = await findCheckout(project, branch)
  const name = checkout?.branch ?? branch
  const folder = locationHostPath(project.location)
  if (await hasBranch(folder, name)) await requireAllPushed(folder, { remote, branch, name }, LEFT_OUT)
  if (!checkout || !(await hasEdits(checkout.root)) || (await isMadeHere(checkout.root))) return
  const message = `Files on this branch have uncommitted changes in ${checkout.root}, and a merge would leave them out. Commit or discard them first.`
  throw new HostError(409, 'uncommitted_changes', message)
}

/**
 * Throws if the branch has unpushed commits. An agent would publish these when it pushes, and a merge would
 * leave them out.
 */
async function requireAllPushed(
  folder: string,
  { name, ...place }: { remote: string; branch: string; name: string },
  refusal = UNPUSHED,
): Promise<void> {
  const ours = `refs/heads/${name}`
  // Commits that were only pushed to another remote, such as a private backup, still count as unpushed.
  const theirs = `--remotes=${checkRemote(place.remote)}`
  const isPushed = async () =>
    (await git(folder, ['rev-list', '--max-count=1', ours, '--not', theirs])) === ''
  if (await isPushed()) return
  // The commits may have been pushed from another machine, so fetch the branch first.
  await fetchBranch(folder, place)
  if ((await isPushed()) || (await wasThere(folder, ours, place))) return
  throw new HostError(409, 'unpushed_commits', refusal)
}

/**
 * Whether the remote branch once contained the local commits, but was rewritten on the forge or from another
 * machine. These commits aren't new then, and the checkout is only outdated.
 */
async function wasThere(
  folder: string,
  ours: string,
  { remote, branch }: { remote: string; branch: string },
) {
  const theirs = `refs/remotes/${remote}/${branch}`
  const { output } = await runGit(folder, ['merge-base', '--fork-point', theirs, ours])
  return output.toString('utf8') === (await git(folder, ['rev-parse', ours]))
}

const UNPUSHED =
  'This branch has commits here that were never pushed, and an agent would publish them. Push them first, or remove them from the branch.'

const LEFT_OUT =
  'This branch has commits here that were never pushed, and a merge would leave them out. Push them first, or remove them from the branch.'

async function fetchBranch(folder: string, { remote, branch }: { remote: string; branch: string }) {
  // In a mirror, the repository's own settings would make Git overwrite the user's local branch. `--refmap=`
  // ignores them, so name the branch to fetch into.
  const ref = `+refs/heads/${branch}:refs/remotes/${checkRemote(remote)}/${branch}`
  await git(folder, ['fetch', '--quiet', '--no-write-fetch-head', '--refmap=', '--', remote, ref])
}

async function createWorktree(
  host: Pick<HostContext, 'catalog' | 'settings'>,
  project: Project,
  { remote, branch }: { remote: string; branch: string },
): Promise<string> {
  const folder = locationHostPath(project.location)
  await fetchBranch(folder, { remote, branch })
  const createBranch = !(await hasBranch(folder, branch))
  const { path } = await addWorktree(folder, {
    branch,
    createBranch,
    ...ownWorktreeRoot(host, project.location),
    copyIgnoredPatterns: project.scripts?.worktreeCopyPatterns,
    ...(createBranch && { startPoint: `${remote}/${branch}` }),
  })
  writeFileSync(join((await requireRepository(path)).gitDir, MADE_MARK), '')
  return path
}
