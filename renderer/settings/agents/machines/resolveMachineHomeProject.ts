import { wslUncPath } from '../../../contracts/helpers/wslPath.ts'
import {
  agentEnvironmentKey,
  locationEnvironment,
} from '../../../contracts/records/agents/agentEnvironment.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { projectConnectionKey } from '../../../projects/machines/machine.ts'
import { currentPlatform } from '../../../runtime/values/platform.ts'
import type { SettingsMachine } from './buildSettingsMachines.ts'

/**
 * Returns any project on the machine, or a made-up one. It only tells the host on which machine to run a
 * command: these commands run in the home folder, not in the project's.
 */
export function resolveMachineHomeProject(machine: SettingsMachine, projects: readonly Project[]): Project {
  const { id, label, desktopId, ref } = machine
  const found = projects.find(
    (project) =>
      projectConnectionKey(project) === desktopId &&
      agentEnvironmentKey(locationEnvironment(project.location)) === agentEnvironmentKey(ref.env),
  )
  const owner = desktopId ? { remoteServerId: desktopId } : {}
  return (
    found ?? {
      id: `__machine__:${id}`,
      name: label,
      createdAt: '',
      location: { ...rootOf(machine), ...owner },
      ...owner,
    }
  )
}

export function isWindowsMachine({ wslDistro, platform = currentPlatform() }: SettingsMachine): boolean {
  return !wslDistro && platform === 'win32'
}

function rootOf(machine: SettingsMachine): ProjectLocation {
  const { wslDistro: distro } = machine
  if (distro) return { kind: 'wsl', distro, linuxPath: '/', uncPath: wslUncPath(distro, '/') }
  return isWindowsMachine(machine) ? { kind: 'windows', path: 'C:\\' } : { kind: 'posix', path: '/' }
}
