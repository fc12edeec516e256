import { join } from 'node:path'
import { excludeFolder } from './excludeFolder.ts'
import { findRepository, type Repository } from './repository.ts'

/**
 * Finds worktrees of the same repository among the given folders, hides them from Git, and returns them.
 * Agents create such worktrees inside the checkout. Git would list them as new folders, and a commit of all
 * changes would add them as submodules. The paths are relative to the checkout's root.
 */
export async function hideInnerWorktrees(
  repository: Repository,
  folders: readonly string[],
): Promise<Set<string>> {
  const hidden = new Set<string>()
  for (const path of folders) {
    const place = join(repository.root, path)
    const inner = await findRepository(place)
    if (inner?.commonDir !== repository.commonDir || inner.root === repository.root) continue
    hidden.add(path)
    // Ignore errors: if the host can't hide the worktree from Git, its own lists of changes still leave it
    // out.
    await excludeFolder(repository, place).catch(() => undefined)
  }
  return hidden
}
