import { decodeLines } from '../files/textEncoding.ts'
import { runGit } from './git.ts'
import { HERE } from './readChanges.ts'

/**
 * Submodules below a folder with changes of their own, or on another commit than the repository names. No stash takes these
 * along. None where git can't tell: the others have arrived by then.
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
