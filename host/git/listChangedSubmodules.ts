import { git } from './git.ts'

/** Submodules with changes of their own, or on another commit than the repository names. No stash takes these along. */
export async function listChangedSubmodules(folder: string): Promise<string[]> {
  const args = ['status', '--porcelain=v2', '-z', '--untracked-files=no', '--ignore-submodules=none']
  const entries = (await git(folder, args)).split('\0')
  return entries.flatMap((entry) => /^1 \S+ S\S+ (?:\S+ ){5}(.+)$/s.exec(entry)?.[1] ?? [])
}
