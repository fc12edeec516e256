import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { decodeLines } from '../files/textEncoding.ts'
import { runGit } from './git.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { HERE } from './readChanges.ts'

/**
 * Lists submodules below a folder that have changes, or on which another commit is checked out than the
 * project records. Git can't stash these changes. Doesn't throw if Git fails, because the caller may already
 * have moved all other changes to a new worktree.
 */
export async function listChangedSubmodules(
  folder: string,
  { withNewFiles = false } = {},
): Promise<string[]> {
  const untracked = `--untracked-files=${withNewFiles ? 'normal' : 'no'}`
  const args = ['status', '--porcelain=v2', '-z', untracked, '--ignore-submodules=none', ...HERE]
  const { exitCode, output } = await runGit(folder, args)
  if (exitCode !== 0) return askEachSubmodule(folder, untracked)
  const entries = decodeLines(output).split('\0')
  return entries.flatMap((entry) => /^1 \S+ S\S+ (?:\S+ ){5}(.+)$/s.exec(entry)?.[1] ?? [])
}

/**
 * Runs `git status` in each submodule, because `git status` of the whole project fails if the repository of a
 * single submodule is missing. Such a submodule is listed, too, since its files may have changed.
 */
async function askEachSubmodule(folder: string, untracked: string): Promise<string[]> {
  const links = await listLinks(folder).catch(() => [])
  // Submodules that were never checked out are empty folders. A Git command in such a folder would use the
  // project's own repository, so leave them out.
  const present = links.filter((path) => existsSync(join(folder, path, '.git')))
  const args = ['status', '--porcelain=v2', untracked, '--ignore-submodules=none']
  const answers = await Promise.all(present.map((path) => runGit(join(folder, path), args)))
  return present.filter((_, index) => answers[index]!.exitCode !== 0 || answers[index]!.output.length > 0)
}
