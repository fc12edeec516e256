import { join } from 'node:path'
import { excludeFolder } from './excludeFolder.ts'
import { findRepository, type Repository } from './repository.ts'

/**
 * Agents make worktrees of their own inside the checkout. Git lists such a folder as new, and a commit of everything would
 * take it for a submodule, so it is hidden from git like the worktrees that are made here. Answers those among the given
 * folders, which are named from the root of the checkout.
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
    // Without the right to write there it is only left out of the list.
    await excludeFolder(repository, place).catch(() => undefined)
  }
  return hidden
}
