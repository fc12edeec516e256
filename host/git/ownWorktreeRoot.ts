import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import { resolveWorktreeRoot } from '../../renderer/contracts/settings/resolveWorktreeRoot.ts'
import { isSamePath } from '../files/hostPath.ts'
import type { HostContext } from '../hostContext.ts'

/** Returns the location for new worktrees, according to the settings of this host and of the project. */
export function ownWorktreeRoot(
  { catalog, settings }: Pick<HostContext, 'catalog' | 'settings'>,
  location: ProjectLocation,
) {
  const folder = locationHostPath(location)
  const project = catalog
    .projects()
    .findLast((candidate) => isSamePath(locationHostPath(candidate.location), folder))
  const { root, omitRepoDir } = resolveWorktreeRoot(settings.read(), project?.worktreeLocation, location)
  return { worktreeRoot: root, worktreeOmitRepoDir: omitRepoDir }
}
