import { type ProjectLocation, projectLocationPath } from '../records/projects/location.ts'
import type { ProjectWorktreeLocation } from '../records/projects/project.ts'
import type { SharedSettings } from './sharedSettings.ts'

/** The parent folder of new worktrees. Without `root`, the host uses its default folder. */
export type WorktreeRoot = {
  root?: string
  /**
   * Whether worktrees are created directly in `root`, without a subfolder that is named after the project.
   * Such a subfolder isn't needed if `root` is inside the project's own folder.
   */
  omitRepoDir: boolean
}

export function resolveWorktreeRoot(
  settings: Pick<SharedSettings, 'worktreeStorageMode' | 'worktreeBasePath' | 'wslWorktreeBasePath'>,
  worktreeLocation: ProjectWorktreeLocation | undefined,
  location: ProjectLocation,
): WorktreeRoot {
  if ((worktreeLocation?.mode ?? settings.worktreeStorageMode) === 'project-relative') {
    const separator = location.kind === 'windows' ? '\\' : '/'
    return {
      root: joinRootPath(projectLocationPath(location), ['.quorvane', 'worktrees'], separator),
      omitRepoDir: true,
    }
  }
  const base = location.kind === 'wsl' ? settings.wslWorktreeBasePath : settings.worktreeBasePath
  const root = (worktreeLocation?.basePath?.trim() || base).trim()
  return { ...(root && { root }), omitRepoDir: false }
}

function joinRootPath(base: string, segments: readonly string[], separator: string): string {
  return [base.replace(/[\\/]+$/, ''), ...segments].join(separator)
}
