import { mkdir, realpath } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { requireInside } from '../files/projectPath.ts'
import { git, runGit } from '../git/git.ts'
import { OWN_IDENTITY } from '../git/ownIdentity.ts'
import { currentBranch } from '../git/readHead.ts'
import { findRepository } from '../git/repository.ts'
import { snapshotFolder } from '../git/snapshotFolder.ts'
import { HostError } from '../http/hostError.ts'

/*
 * Repositories inside a project that aren't a part of its own repository, such as a clone that the user has
 * put there. Git ignores their content, so each is sent in a bundle of its own.
 */

export type PackedRepository = {
  /** The nested repository's path within the project's own repository. */
  path: string
  /**
   * The name of the Git bundle with this repository's commits. The file is part of the transferred package.
   */
  bundle: string
  /** The commit that is checked out. Undefined if the repository has no commits yet. */
  head?: string | undefined
  branch?: string | undefined
  /** A commit with the current files, including uncommitted changes. */
  work: string
}

export const NESTED_BUNDLE = /^nested-\d+\.bundle$/

export async function packNestedRepositories(
  folder: string,
  { ref, to }: { ref: string; to: string },
): Promise<PackedRepository[]> {
  const repository = await findRepository(folder)
  if (!repository) return []
  const listed = await git(folder, ['ls-files', '--others', '--exclude-standard', '-z'])
  const paths = listed.split('\0').filter((path) => path.endsWith('/'))
  const packed: PackedRepository[] = []
  for (const path of paths) {
    const nested = join(folder, path)
    const bundle = `nested-${packed.length}.bundle`
    const found = await runGit(nested, ['rev-parse', '--verify', '--quiet', 'HEAD^{commit}'])
    const head = found.exitCode === 0 ? found.output.toString('utf8').trim() : undefined
    const { tree } = await snapshotFolder(nested, Infinity)
    const parent = head ? ['-p', head] : []
    const commit = ['commit-tree', tree, ...parent, '-m', 'Changes on their way to another machine']
    const work = (await git(nested, commit, { env: OWN_IDENTITY })).trim()
    await git(nested, ['update-ref', ref, work])
    try {
      await git(nested, ['bundle', 'create', '--quiet', join(to, bundle), ref, '--branches', '--tags'])
    } finally {
      await git(nested, ['update-ref', '-d', ref])
    }
    const branch = (await currentBranch(nested)) || undefined
    packed.push({ path: `${repository.prefix}${path.slice(0, -1)}`, bundle, head, branch, work })
  }
  return packed
}

/**
 * Unpacks nested repositories into a transferred worktree. They don't keep the settings and hooks that they
 * had on the other machine.
 */
export async function unpackNestedRepositories(
  checkout: string,
  packed: readonly PackedRepository[],
  { ref, from }: { ref: string; from: string },
): Promise<void> {
  const root = (await findRepository(checkout))?.root ?? checkout
  for (const { path, bundle, head, branch, work } of packed) {
    refuseFolderOfGit(path)
    const place = requireInside(root, join(root, path))
    await mkdir(dirname(place), { recursive: true })
    // A symbolic link in the project must not cause the nested repository to be created outside the project.
    const realRoot = await realpath(root)
    const nested = join(requireInside(realRoot, await realpath(dirname(place))), basename(place))
    refuseFolderOfGit(relative(realRoot, nested))
    await mkdir(nested)
    await git(nested, ['init', '--quiet'])
    const refs = ['+refs/heads/*:refs/heads/*', '+refs/tags/*:refs/tags/*', `+${ref}:${ref}`]
    const fetch = ['fetch', '--quiet', '--update-head-ok', '--no-write-fetch-head', join(from, bundle)]
    await git(nested, [...fetch, ...refs], { isOwnSource: true })
    if (branch) await git(nested, ['symbolic-ref', 'HEAD', `refs/heads/${branch}`])
    else if (head) await git(nested, ['update-ref', '--no-deref', 'HEAD', head])
    await git(nested, ['read-tree', work])
    await git(nested, ['checkout-index', '--all', '--force'])
    await git(nested, head ? ['reset', '--quiet'] : ['read-tree', '--empty'])
    await git(nested, ['update-ref', '-d', ref])
  }
}

/**
 * Throws if a path leads into a `.git` folder, because settings and hooks there can make git run programs.
 * Also refuses other spellings of `.git`, because some file systems ignore case, invisible characters, and
 * text after the name.
 */
function refuseFolderOfGit(path: string): void {
  const parts = path.replace(/\p{Cf}/gu, '').split(/[\\/]/)
  if (!parts.some((part) => /^\.git[. ]*(:|$)/i.test(part))) return
  throw new HostError(
    422,
    'thread_transfer_invalid_package',
    "The thread's package has a repository inside a .git folder.",
  )
}
