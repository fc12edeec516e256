import type { Project } from '../../../contracts/records/projects/project.ts'
import { resolveWorktreeRoot } from '../../../contracts/settings/resolveWorktreeRoot.ts'
import { readSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'

export function worktreeRootOptions({ worktreeLocation, location }: Project): {
  worktreeRoot?: string
  worktreeOmitRepoDir?: true
} {
  const { root, omitRepoDir } = resolveWorktreeRoot(readSharedSettings(), worktreeLocation, location)
  return { ...(root && { worktreeRoot: root }), ...(omitRepoDir && { worktreeOmitRepoDir: true }) }
}
