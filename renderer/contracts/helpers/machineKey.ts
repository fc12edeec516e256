import {
  agentEnvironmentKey,
  locationEnvironment,
  type AgentEnvironment,
} from '../records/agents/agentEnvironment.ts'
import type { ProjectLocation } from '../records/projects/location.ts'

/** Where a project is or an agent runs: on this machine or a paired one, natively or inside WSL. */
export type MachineRef =
  | { host: 'local'; env: AgentEnvironment }
  | { host: 'remote'; desktopId: string; env: AgentEnvironment }

/** Returns a machine as a string: `local` or `remote:<desktop id>`, optionally with `/wsl:<distribution>`. */
export function formatMachineKey(machine: MachineRef): string {
  const host = machine.host === 'remote' ? `remote:${machine.desktopId}` : 'local'
  return machine.env.kind === 'wsl' ? `${host}/${agentEnvironmentKey(machine.env)}` : host
}

export function parseMachineKey(key: string): MachineRef | undefined {
  // A desktop id may contain any text, so only the last `/wsl:` can start the name of a WSL distribution.
  const mark = key.lastIndexOf('/wsl:')
  const distro = key.slice(mark + '/wsl:'.length)
  if (mark >= 0 && !distro) return undefined
  const env: AgentEnvironment = mark >= 0 ? { kind: 'wsl', distro } : { kind: 'native' }
  const host = mark >= 0 ? key.slice(0, mark) : key
  if (host === 'local') return { host: 'local', env }
  const [, desktopId] = /^remote:(.+)$/s.exec(host) ?? []
  return desktopId ? { host: 'remote', desktopId, env } : undefined
}

export function machineKeyOf(location: ProjectLocation): string {
  const env = locationEnvironment(location)
  return formatMachineKey(
    location.remoteServerId
      ? { host: 'remote', desktopId: location.remoteServerId, env }
      : { host: 'local', env },
  )
}
