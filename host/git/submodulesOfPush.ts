import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { git } from './git.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { isCommitPushed } from './keptElsewhere.ts'
import { findCheckout, requireRepository } from './repository.ts'

/**
 * Returns the submodule commits to which the pushed commits refer for the first time. `branch` defaults to
 * the current one.
 */
export async function linksToPush(folder: string, branch?: string): Promise<Map<string, string>> {
  const { root } = await requireRepository(folder)
  const links = new Map<string, string>()
  if (!existsSync(join(root, '.gitmodules'))) return links
  const paths = await listLinks(root)
  if (paths.length === 0) return links
  const ref = branch === undefined ? 'HEAD' : `refs/heads/${branch}`
  const form = ['-m', '--first-parent', '--format=', '--raw', '--no-abbrev', '--no-renames', '-z']
  const changes = await git(root, ['log', ...form, ref, '--not', '--remotes', '--', ...paths])
  for (const [, commit = '', path = ''] of changes.matchAll(/:\d+ 160000 \w+ (\w+) \w\0([^\0]+)/g)) {
    // The newest commit of each submodule comes first. Ignore the others.
    if (!links.has(path)) links.set(path, commit)
  }
  return links
}

/**
 * Returns the submodules whose commits were never pushed, so that clones of the project would be incomplete.
 * Git could check this itself, but would also refuse to push the project if such a commit merely wasn't
 * fetched here.
 */
export async function findMissing(folder: string, links: ReadonlyMap<string, string>): Promise<string[]> {
  const { root } = await requireRepository(folder)
  const missing: string[] = []
  for (const [path, commit] of links) {
    const place = join(root, path)
    // If the commit was never fetched here, Git fails. Count it as pushed then, because someone else must
    // have made and pushed it.
    const isThere = !(await findCheckout(place)) || (await isCommitPushed(place, commit).catch(() => true))
    if (!isThere) missing.push(path)
  }
  return missing
}
