import * as z from 'zod'
import { wslUncPath } from '../../helpers/wslPath.ts'
import { lazy, nonEmpty } from '../../kit.ts'

const remoteServerId = lazy(() => nonEmpty.optional())

/** The folder of a project. `remoteServerId` names the paired host on whose machine the folder is. */
export const ProjectLocationSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('posix'), path: nonEmpty, remoteServerId }),
    z.object({ kind: z.literal('windows'), path: nonEmpty, remoteServerId }),
    z.object({
      kind: z.literal('wsl'),
      distro: nonEmpty,
      linuxPath: nonEmpty,
      uncPath: nonEmpty,
      remoteServerId,
    }),
  ]),
)
export type ProjectLocation = z.infer<typeof ProjectLocationSchema>

/** The folder's path for programs that run there. For WSL, that is the Linux path. */
export function projectLocationPath(location: ProjectLocation): string {
  return location.kind === 'wsl' ? location.linuxPath : location.path
}

/** The folder's path in the host's own file system. For WSL, that is the UNC path. */
export function locationHostPath(location: ProjectLocation): string {
  return location.kind === 'wsl' ? location.uncPath : location.path
}

/** The location as its own host stores it, without `remoteServerId`. */
export function hostProjectLocation(location: ProjectLocation): ProjectLocation {
  const { remoteServerId: _machine, ...own } = location
  return own
}

/** Another folder of the same machine, such as a worktree of the project. */
export function locationAtPath(location: ProjectLocation, path: string): ProjectLocation {
  return location.kind === 'wsl'
    ? { ...location, linuxPath: path, uncPath: wslUncPath(location.distro, path) }
    : { ...location, path }
}

/** Whether both locations have the same folder path. Ignores `remoteServerId`. */
export function projectLocationsEqual(a: ProjectLocation, b: ProjectLocation): boolean {
  if (a.kind === 'wsl') {
    return b.kind === 'wsl' && a.distro === b.distro && a.linuxPath === b.linuxPath && a.uncPath === b.uncPath
  }
  return a.kind === b.kind && a.path === b.path
}
