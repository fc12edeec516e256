import { join } from 'node:path'
import { decodeLines } from '../files/textEncoding.ts'
import { git, LITERAL, runGit } from './git.ts'
import { requireRepository } from './repository.ts'
import { changesBetween } from './restoreFiles.ts'
import { withCopyKept } from './safetyCopies.ts'
import { listConflicts, listOpenConflicts, type UnfinishedCommand } from './unfinished.ts'

/** Git's names for the commit that was being applied, by unfinished command. */
const BROUGHT = {
  merge: 'MERGE_HEAD',
  rebase: 'REBASE_HEAD',
  'cherry-pick': 'CHERRY_PICK_HEAD',
  revert: 'REVERT_HEAD^',
  am: undefined,
}

/**
 * Aborts an unfinished merge, rebase or similar command. If there is none, the conflicts come from a squash
 * merge, and that is undone instead.
 *
 * Git would also delete new files that were staged since then, so these are unstaged first. Changed files,
 * such as resolved conflicts, are kept in a safety copy.
 */
export async function abortUnfinished(folder: string, command: UnfinishedCommand | undefined): Promise<void> {
  const { root, gitDir } = await requireRepository(folder)
  const args = command ? [command, '--abort'] : ['reset', '--merge']
  const commit = command && BROUGHT[command]
  const brought = new Set(
    commit ? await listChanged(root, commit) : await listPatched(root, join(gitDir, 'rebase-apply/patch')),
  )
  const status = ['status', '--porcelain', '--no-renames', '--untracked-files=no', '-z']
  const changes = (await git(root, status))
    .split('\0')
    .filter(Boolean)
    .map((line) => ({ staged: line[0]!, unstaged: line[1]!, path: line.slice(3) }))
  const conflicts = new Set(await listConflicts(root))
  const isNew = ({ staged, path }: { staged: string; path: string }) =>
    staged === 'A' && !conflicts.has(path) && !brought.has(path)
  const added = changes.filter(isNew).map(({ path }) => path)
  if (added.length > 0) {
    const input = added.join('\0')
    await git(root, [LITERAL, 'reset', '--quiet', '--pathspec-from-file=-', '--pathspec-file-nul'], { input })
  }

  const open = new Set(await listOpenConflicts(root))
  const settled = (await git(root, ['ls-files', '--resolve-undo', '-z'])).split('\0')
  const resolved = new Set(settled.map((line) => line.slice(line.indexOf('\t') + 1)))
  // Aborting a rebase or `am` resets the whole folder, including unstaged changes. Aborting any other command
  // keeps these.
  const isHard = command === 'rebase' || command === 'am'
  const edited = changes.filter((change) => {
    const { staged, unstaged, path } = change
    if (isNew(change) || open.has(path)) return false
    if (conflicts.has(path) || resolved.has(path)) return true
    return staged === ' ' ? isHard : unstaged !== ' ' || !brought.has(path)
  })
  const paths = edited.map(({ path }) => path)
  await withCopyKept(root, paths, () => git(root, args))
}

/** Returns the files that the other side of the merge or rebase has changed. */
async function listChanged(root: string, commit: string): Promise<string[]> {
  const base = (await runGit(root, ['merge-base', 'HEAD', commit])).output.toString().trim()
  const parent = base || `${commit}^`
  const changes = await changesBetween(root, parent, commit).catch(() => [])
  return changes.map(({ path }) => path)
}

async function listPatched(root: string, patch: string): Promise<string[]> {
  const { output } = await runGit(root, ['apply', '--numstat', '-z', '--', patch])
  return decodeLines(output)
    .split('\0')
    .map((line) => line.replace(/^\S+\t\S+\t/, ''))
}
