/*
 * Turns machines, their environments and connection statuses into the translated text that users
 * read.
 */
import type { MachineRef } from '../../contracts/helpers/machineKey.ts'
import type { AgentEnvironment } from '../../contracts/records/agents/agentEnvironment.ts'
import { t } from '../../frame/text/t.ts'
import type { RemoteServerStatus } from '../../remote/servers/types.ts'

/** Removes the prefix "Quorvane on …", which is the same for all hosts. */
export function stripDesktopLabelPrefix(label: string): string {
  // A label that consists of the prefix alone would become empty, so it is then returned whole.
  return label.replace(/^(?:Quorvane|Embervale)\s+on\s+/i, '') || label
}

export function localEnvironmentLabel(env: AgentEnvironment): string {
  return env.kind === 'wsl' ? t('This computer · {distro}', { distro: env.distro }) : t('Local')
}

export function machineRefLabel(
  ref: MachineRef,
  names: { remoteName: (desktopId: string) => string },
): string {
  if (ref.host === 'local') return localEnvironmentLabel(ref.env)
  const serverName = names.remoteName(ref.desktopId)
  // With the server name "Studio" and the distribution "Ubuntu", this gives "Studio · Ubuntu"; any
  // other environment shows the server name alone.
  return ref.env.kind === 'wsl'
    ? t('{serverName} · {distro}', { serverName, distro: ref.env.distro })
    : serverName
}

export function remoteServerStatusLabel(status: RemoteServerStatus | undefined): string {
  if (status === 'online') return t('Online')
  if (status === 'connecting') return t('Connecting…')
  // A machine with no recorded status (`undefined`) counts as offline too.
  return status === 'error' ? t('Error') : t('Offline')
}
