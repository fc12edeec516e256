import type { ProjectLocation } from '../../contracts/records/projects/location.ts'

/** Whether two locations name the same folder, whichever host they were read from. */
export function projectLocationsEqual(a: ProjectLocation, b: ProjectLocation): boolean {
  if (a.kind === 'wsl') {
    return b.kind === 'wsl' && a.distro === b.distro && a.linuxPath === b.linuxPath && a.uncPath === b.uncPath
  }
  return a.kind === b.kind && a.path === b.path
}
