import { decodeLines } from '../files/textEncoding.ts'
import { runGit } from './git.ts'
import { HERE } from './readChanges.ts'

/**
 * Lists submodules below a folder that have changes, or are on another commit than the one recorded. No stash
 * includes these. If Git fails, returns nothing instead of throwing, because the caller may already have
 * moved all other changes to a new worktree.
 */
export async function listChangedSubmodules(
  folder: string,
  { withNewFiles = false } = {},
): Promise<string[]> {
  const untracked = `--untracked-files=${withNewFiles ? 'normal' : 'no'}`
  const args = ['status', '--porcelain=v2', '-z', untracked, '--ignore-submodules=none', ...HERE]
  const { exitCode, output } = await runGit(folder, args)
  if (exitCode !== 0) return []
  const entries = decodeLines(output).split('\0')
  return entries.flatMap((entry) => /^1 \S+ S\S+ (?:\S+ ){5}(.+)$/s.exec(entry)?.[1] ?? [])
}
