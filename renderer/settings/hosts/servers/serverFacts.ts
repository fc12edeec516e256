import { parseHttpUrl } from '../../../contracts/helpers/parseUrl.ts'
import type { Scope } from '../../../contracts/wire/scopes.ts'
import { msg, t, type Message } from '../../../frame/text/t.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'

/* Facts about a paired host, as shown in the settings. */

export const isEnvironmentServer = ({ transport }: RemoteServer): boolean => transport?.kind === 'environment'

/** Returns the host's own name if the user has renamed it here. */
export function otherServerLabel({ label, remoteLabel }: RemoteServer): string | undefined {
  return remoteLabel && remoteLabel !== label ? stripDesktopLabelPrefix(remoteLabel) : undefined
}

/** Returns the shortest description of the host's address. */
export function serverPlace({ transport, endpoint }: RemoteServer): string {
  if (transport?.kind === 'environment') return t('Environment')
  if (transport?.kind === 'ssh') return transport.connection.target
  return parseHttpUrl(endpoint)?.host ?? endpoint
}

export function serverTransportLabel({ transport }: RemoteServer): string {
  if (transport?.kind === 'ssh') return 'SSH'
  return transport?.kind === 'environment' ? t('Environment') : t('Direct')
}

/** Returns the host's address without query and credentials, which bystanders could read on the screen. */
export function serverAddress({ transport, endpoint }: RemoteServer): string {
  if (transport?.kind === 'ssh') {
    const { target, port } = transport.connection
    return port === undefined ? target : `${target}:${port}`
  }
  const url = parseHttpUrl(endpoint)
  return url ? url.origin + url.pathname : t('–')
}

export const SCOPE_LABELS: Record<Scope, Message> = {
  'session:read': msg('Read threads and files'),
  'session:operate': msg('Start and steer agents'),
  'terminal:read': msg('Read terminals'),
  'terminal:operate': msg('Use terminals'),
  'requests:resolve': msg("Answer agents' requests"),
  'projects:manage': msg('Add and remove projects'),
  'ports:forward': msg("Open the host's ports"),
}
