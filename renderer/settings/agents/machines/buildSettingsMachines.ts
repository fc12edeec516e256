/*
 * Builds the flat list of machines that the settings offer from distribution names, paired servers
 * and their runtime state. `environmentsOf` turns the names for one host into environments, and
 * `describeMachine` turns each environment into an entry with id, label and status. The functions
 * only compute from their arguments, so the caller decides when to build the list again.
 */
import { formatMachineKey, type MachineRef } from '../../../contracts/helpers/machineKey.ts'
import {
  type AgentEnvironment,
  NATIVE_ENVIRONMENT,
} from '../../../contracts/records/agents/agentEnvironment.ts'
import { type Machine, machineStatusOf } from '../../../projects/machines/machine.ts'
import { machineRefLabel, stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import type { RemoteServer, RemoteServerRuntime } from '../../../remote/servers/types.ts'

/**
 * A machine in the settings. In a browser, the local machines belong to the host that the page currently
 * treats as its own, and have its `desktopId`.
 */
export type SettingsMachine = Machine & { platform?: string | undefined }

type Sources = {
  enumeratedDistros: readonly string[]
  projectDistros: readonly string[]
  statusDistros?: readonly string[]
  remoteServers: readonly Pick<RemoteServer, 'connectionId' | 'desktopId' | 'label' | 'platform'>[]
  /**
   * Keyed by connection key, like the lookup below. A server without an entry still gets its
   * native machine.
   */
  remoteRuntime: Readonly<Record<string, Pick<RemoteServerRuntime, 'status' | 'agentStatuses'>>>
  /**
   * Set if the local machines belong to a paired host. They then take its label, platform and
   * connection key.
   */
  localHost?: PairedHost | undefined
}
type PairedHost = { connectionKey: string; label: string; platform?: string | undefined }

/** Lists this machine first, then the paired hosts, each followed by its WSL distributions. */
export function buildSettingsMachines(sources: Sources): SettingsMachine[] {
  const { enumeratedDistros, projectDistros, statusDistros = [], remoteRuntime, localHost } = sources
  const local = environmentsOf([...enumeratedDistros, ...projectDistros, ...statusDistros]).map((env) =>
    describeMachine({ host: 'local', env }, 'online', localHost),
  )
  const paired = sources.remoteServers.flatMap((server) => {
    const connectionKey = remoteServerConnectionKey(server)
    // This host is already listed as the local one, so it would otherwise appear twice.
    if (connectionKey === localHost?.connectionKey) return []
    const { status, agentStatuses } = remoteRuntime[connectionKey] ?? {}
    return environmentsOf(agentStatuses?.wsl.map(({ envDistro }) => envDistro) ?? []).map((env) =>
      describeMachine(
        { host: 'remote', desktopId: connectionKey, env },
        machineStatusOf({ isRemote: true, status }),
        { ...server, connectionKey },
      ),
    )
  })
  return [...local, ...paired]
}

/**
 * Puts the native environment first, even without any names, so each host yields at least one
 * machine. Drops undefined and empty names as well as duplicates: `kali-linux`, `Debian`, `Debian`
 * becomes native, `Debian`, `kali-linux`.
 */
function environmentsOf(distros: readonly (string | undefined)[]): AgentEnvironment[] {
  const names = [...new Set(distros.flatMap((distro) => distro || []))].sort()
  return [NATIVE_ENVIRONMENT, ...names.map((distro) => ({ kind: 'wsl' as const, distro }))]
}

function describeMachine(
  ref: MachineRef,
  status: Machine['status'],
  host: PairedHost | undefined,
): SettingsMachine {
  const { env } = ref
  // Only the label uses this reference. The id is formed from `ref`, so a local machine of the
  // host `desk` keeps the id `local/wsl:Debian` while its label reads `desk · Debian`.
  const named: MachineRef = host ? { host: 'remote', desktopId: host.connectionKey, env } : ref
  return {
    id: formatMachineKey(ref),
    ref,
    kind: env.kind === 'wsl' ? `${ref.host}-wsl` : ref.host,
    label: machineRefLabel(named, { remoteName: (key) => stripDesktopLabelPrefix(host?.label ?? key) }),
    status,
    ...(host && { desktopId: host.connectionKey, platform: env.kind === 'wsl' ? 'linux' : host.platform }),
    ...(env.kind === 'wsl' && { wslDistro: env.distro }),
  }
}
