import type { ProcedurePayload } from '../../renderer/contracts/procedures/catalogue.ts'
import { createCandidateWorktree, removeCandidateWorktree } from '../experiments/candidateWorktrees.ts'
import { hasBranch } from '../git/branches.ts'
import { git, gitSucceeds, runGit } from '../git/git.ts'
import { OWN_IDENTITY } from '../git/ownIdentity.ts'
import { currentBranch } from '../git/readHead.ts'
import { findRepository } from '../git/repository.ts'
import { snapshotFolder } from '../git/snapshotFolder.ts'
import { HostError } from '../http/hostError.ts'
import { trustCommits } from '../trust/trustedFolders.ts'

/** The data about the repository that is sent together with a thread. */
export type PackedWork = {
  head: string
  /** A commit on top of `head` with the uncommitted changes. */
  work: string
  branch: string | undefined
  /** How many of the destination's commits exist on the source host, too. The bundle doesn't contain them. */
  basisCount: number
}

/**
 * How many of its newest commits the destination lists, so that the source doesn't send them again. A longer
 * list isn't needed: the first commits are always listed, too, so the source finds a common commit.
 */
const NEWEST_HAVES = 2000

/**
 * Returns the first commits, which are the same for all clones of a repository. Empty before the first
 * commit.
 */
export async function repositoryIdentities(folder: string): Promise<string[]> {
  return commits(folder, ['rev-list', '--max-parents=0', 'HEAD'])
}

export async function describeWork(folder: string) {
  if (!(await findRepository(folder))) return undefined
  const [repoIdentities, changes, branch] = await Promise.all([
    repositoryIdentities(folder),
    git(folder, ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=normal']),
    currentBranch(folder),
  ])
  const changedFiles = changes.split('\0').filter(Boolean).length
  return { repoIdentities, changedFiles, ...(branch && { branch }) }
}

export async function listHaves(folder: string): Promise<string[]> {
  const [newest, first] = await Promise.all([
    commits(folder, ['rev-list', '--all', `--max-count=${NEWEST_HAVES}`]),
    commits(folder, ['rev-list', '--all', '--max-parents=0']),
  ])
  return [...new Set([...newest, ...first])]
}

/** Returns an empty list for a repository without commits, for which git reports an error. */
async function commits(folder: string, args: string[]): Promise<string[]> {
  const { exitCode, output } = await runGit(folder, args)
  return exitCode === 0 ? output.toString('utf8').split('\n').filter(Boolean) : []
}

/**
 * Packs the checkout with uncommitted changes, but without what the destination already has. Doesn't change
 * the checkout.
 */
export async function packWork(
  folder: string,
  { haves, ref, file }: { haves: readonly string[]; ref: string; file: string },
): Promise<PackedWork> {
  const { exitCode, output } = await runGit(folder, ['rev-parse', '--verify', '--quiet', 'HEAD^{commit}'])
  if (exitCode !== 0) {
    throw new HostError(409, 'thread_transfer_no_commits', 'This repository has no commits yet.')
  }
  const head = output.toString('utf8').trim()
  // Include new files of any size. The user might only notice that a file is missing after deleting the
  // thread on this host.
  const { tree } = await snapshotFolder(folder, Infinity)
  const message = 'Changes on their way to another machine'
  const commit = ['commit-tree', tree, '-p', head, '-m', message]
  const work = (await git(folder, commit, { env: OWN_IDENTITY })).trim()
  const basis = await knownCommits(folder, haves)
  await git(folder, ['update-ref', ref, work])
  try {
    const input = [ref, ...basis.map((known) => `^${known}`), ''].join('\n')
    await git(folder, ['bundle', 'create', '--quiet', file, '--stdin'], { input })
  } finally {
    await git(folder, ['update-ref', '-d', ref])
  }
  return { head, work, branch: (await currentBranch(folder)) || undefined, basisCount: basis.length }
}

async function knownCommits(folder: string, haves: readonly string[]): Promise<string[]> {
  const ids = haves.filter((id) => /^[\da-f]{40,64}$/.test(id))
  if (ids.length === 0) return []
  const options = { input: `${ids.join('\n')}\n` }
  const found = await git(folder, ['cat-file', '--batch-check=%(objectname) %(objecttype)'], options)
  return found.split('\n').flatMap((line) => (line.endsWith(' commit') ? line.slice(0, -7) : []))
}

/** A worktree that a transfer creates, with the data that is needed to remove it. */
export type NewCheckout = ProcedurePayload<'removeExperimentWorktrees'>['candidates'][number]

/** Returns a branch name that doesn't exist in this repository yet. */
export async function unusedBranchName(folder: string, wanted: string): Promise<string> {
  if (!(await gitSucceeds(folder, ['check-ref-format', '--branch', wanted]))) {
    throw new HostError(422, 'thread_transfer_branch_invalid', `"${wanted}" can't be the name of a branch.`)
  }
  let branch = wanted
  for (let number = 2; await hasBranch(folder, branch); number += 1) branch = `${wanted}-${number}`
  return branch
}

/**
 * Unpacks a thread's files into a new worktree. Changes that weren't committed on the other host aren't
 * committed here either.
 */
export async function unpackWork(
  folder: string,
  { file, ref, packed, checkout }: { file: string; ref: string; packed: PackedWork; checkout: NewCheckout },
): Promise<string> {
  if (!(await gitSucceeds(folder, ['bundle', 'verify', '--quiet', file]))) {
    throw new HostError(
      409,
      'thread_transfer_history_missing',
      'The repository here lacks commits that the package builds on.',
    )
  }
  const refs = `+${ref}:${ref}`
  const fetch = ['fetch', '--quiet', '--no-tags', '--no-write-fetch-head', file, refs]
  await git(folder, fetch, { isOwnSource: true })
  try {
    const tip = (await git(folder, ['rev-parse', ref, `${ref}^`])).split('\n')
    if (tip[0] !== packed.work || tip[1] !== packed.head) {
      throw new HostError(
        422,
        'thread_transfer_invalid_package',
        "The package doesn't contain the commits that it lists.",
      )
    }
    await trustCommits(folder, [packed.head])
    const sourceBranch = (await currentBranch(folder)) || checkout.branch
    const path = await createCandidateWorktree(folder, checkout, { sourceBranch, baseCommit: packed.head })
    await git(path, ['cherry-pick', '--no-commit', '--allow-empty', packed.work])
    await git(path, ['reset', '--quiet'])
    return path
  } finally {
    await git(folder, ['update-ref', '-d', ref])
  }
}

/** Removes the worktree of an incomplete transfer. */
export async function dropCheckout(folder: string, checkout: NewCheckout): Promise<void> {
  if (await findRepository(folder)) await removeCandidateWorktree(folder, checkout)
}
