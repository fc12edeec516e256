import { useAppStore } from '../state/app/store.ts'

/** The WSL distributions of this machine in which enabled projects lie, sorted. */
export function listProjectWslDistros(): string[] {
  const distros = useAppStore
    .getState()
    .projects.flatMap(({ location, disabled }) =>
      location.kind === 'wsl' && !location.remoteServerId && !disabled ? location.distro : [],
    )
  return [...new Set(distros)].sort()
}
