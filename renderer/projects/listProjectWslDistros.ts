import { useAppStore } from '../state/app/store.ts'

/** Returns the WSL distributions of this machine that contain enabled projects, sorted by name. */
export function listProjectWslDistros(): string[] {
  const distros = useAppStore
    .getState()
    .projects.flatMap(({ location, disabled }) =>
      location.kind === 'wsl' && !location.remoteServerId && !disabled ? location.distro : [],
    )
  return [...new Set(distros)].sort()
}
