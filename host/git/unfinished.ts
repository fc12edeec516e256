import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { git } from './git.ts'
import { requireRepository } from './repository.ts'

/** What git keeps while a command waits for the user. A rebase comes first, since its steps look like the others. */
const SIGNS = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
] as const

/** The command that somebody has begun in a checkout and neither finished nor given up. */
export async function unfinishedCommand(folder: string): Promise<(typeof SIGNS)[number][1] | undefined> {
  const { gitDir } = await requireRepository(folder)
  return SIGNS.find(([name]) => existsSync(join(gitDir, name)))?.[1]
}

export async function listConflicts(folder: string): Promise<string[]> {
  const names = await git(folder, ['diff', '--name-only', '--diff-filter=U', '--relative', '-z'])
  return [...new Set(names.split('\0').filter(Boolean))]
}

/** Those that nobody has resolved yet. What an editor or an agent resolved may still count as a conflict to git. */
export async function listOpenConflicts(folder: string): Promise<string[]> {
  return (await listConflicts(folder)).filter((path) => holdsConflictMarkers(join(folder, path)))
}

export const describeOpenConflicts = (paths: readonly string[]) =>
  `These files still have conflicts:\n${paths.join('\n')}`

function holdsConflictMarkers(path: string): boolean {
  const isFile = statSync(path, { throwIfNoEntry: false })?.isFile() === true
  return isFile && /^(<{7}|>{7})( |$)/m.test(readFileSync(path, 'utf8'))
}
