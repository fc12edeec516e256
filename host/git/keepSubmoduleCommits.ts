import { existsSync } from 'node:fs'
import { join, relative } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { isInside } from '../files/projectPath.ts'
import { HostError } from '../http/hostError.ts'
import { git, runGit } from './git.ts'
import { isPushed } from './keptElsewhere.ts'
import { findCheckout, MAX_GIT_FILE_BYTES } from './repository.ts'

type KeptInSubmodule = { submodule: string; branch: string }

/**
 * Saves unpushed commits in a worktree's submodules before the worktree is removed. A worktree has its own
 * repositories for its submodules, which Git deletes with it. The commits are pushed to the submodules of the
 * main checkout, on new branches.
 */
export async function keepSubmoduleCommits(root: string): Promise<KeptInSubmodule[]> {
  const worktree = await findCheckout(root)
  if (!worktree || !existsSync(join(worktree.gitDir, 'modules'))) return []
  const { gitDir, commonDir } = worktree
  const kept: KeptInSubmodule[] = []
  const homeless: string[] = []

  async function keepBelow(folder: string): Promise<void> {
    for (const path of await listLinks(folder)) {
      const place = join(folder, path)
      const own = await findCheckout(place)
      if (!own || !isInside(gitDir, own.commonDir)) continue
      await keepBelow(place)
      const commits = (await isUntouched(own.gitDir)) ? [] : await listUnpushed(place)
      if (commits.length === 0) continue
      const submodule = relative(root, place)
      const home = join(commonDir, relative(gitDir, own.commonDir))
      const branches = commits.map((commit) => `detached-${commit.slice(0, 12)}`)
      const refs = commits.map((commit, index) => `${commit}:refs/heads/${branches[index]}`)
      const push = ['push', '--quiet', '--no-verify', '--recurse-submodules=no', '--', home, ...refs]
      if (existsSync(home) && (await runGit(place, push)).exitCode === 0)
        kept.push(...branches.map((branch) => ({ submodule, branch })))
      else homeless.push(submodule)
    }
  }
  await keepBelow(root)
  if (homeless.length === 0) return kept
  throw new HostError(
    409,
    'unpushed_submodules',
    `Submodules have commits that exist only in this worktree: ${homeless.join(', ')}. Push those submodules, or run git submodule update --init in the project's folder, then try again.`,
  )
}

/** Lists submodules and other repositories that the index links to. */
export async function listLinks(folder: string): Promise<string[]> {
  const entries = (await git(folder, ['ls-files', '--stage', '-z'])).split('\0')
  return entries.flatMap((entry) => /^160000 .*?\t(.+)$/s.exec(entry)?.[1] ?? [])
}

/**
 * Matches entries of a submodule's reflog for commits that were only checked out or pulled. Any other entry
 * means that somebody has worked there.
 */
const BROUGHT = /^[^\t]*\t((clone|checkout|reset): |(pull|merge)\b.*: Fast-forward$)/

/**
 * Whether nobody has worked in a submodule, so that all of its commits came from its remote. Checks the
 * reflog instead of the remote's branches, because a submodule's commit may be on none of them, for example
 * after a squash merge.
 */
async function isUntouched(gitDir: string): Promise<boolean> {
  if (existsSync(join(gitDir, 'logs/refs/stash'))) return false
  const log = await readForeignText(join(gitDir, 'logs/HEAD'), MAX_GIT_FILE_BYTES).catch(() => '')
  return (
    log !== '' &&
    log
      .trimEnd()
      .split('\n')
      .every((line) => BROUGHT.test(line))
  )
}

/** Returns the newest commits that no remote has, including stashes. */
async function listUnpushed(folder: string): Promise<string[]> {
  if (await isPushed(folder, '--all')) return []
  const refs = await git(folder, ['for-each-ref', '--format=%(objectname)', 'refs/heads', 'refs/stash'])
  const head = await runGit(folder, ['rev-parse', '--verify', '--quiet', 'HEAD^{commit}'])
  const tips = [...new Set(`${head.output.toString()}\n${refs}`.split('\n').filter(Boolean))]
  const own: string[] = []
  for (const tip of tips) {
    const others = tips.filter((other) => other !== tip)
    const rest = ['rev-list', '--max-count=1', tip, '--not', '--remotes', ...others]
    if ((await git(folder, rest)) !== '') own.push(tip)
  }
  return own
}
