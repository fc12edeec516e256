import { type ProjectLocation, projectLocationPath } from '../../../contracts/records/projects/location.ts'
import type { Project, ProjectWorktreeLocation } from '../../../contracts/records/projects/project.ts'
import type { SharedSettings } from '../../../contracts/settings/sharedSettings.ts'
import { readSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'

/** Where new worktrees go. Without a root the host has a place for them. */
export type WorktreeRoot = {
  root?: string
  /** Inside the project's own folder, its name is not needed to tell worktrees apart. */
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

export function worktreeRootOptions({ worktreeLocation, location }: Project): {
  worktreeRoot?: string
  worktreeOmitRepoDir?: true
} {
  const { root, omitRepoDir } = resolveWorktreeRoot(readSharedSettings(), worktreeLocation, location)
  return { ...(root && { worktreeRoot: root }), ...(omitRepoDir && { worktreeOmitRepoDir: true }) }
}

function joinRootPath(base: string, segments: readonly string[], separator: string): string {
  return [base.replace(/[\\/]+$/, ''), ...segments].join(separator)
}
