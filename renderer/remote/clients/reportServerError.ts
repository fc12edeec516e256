import { toast } from '../../frame/toast/toast.ts'
import { t } from '../../frame/text/t.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { isBoundedReadProtocolError } from '../../runtime/client/boundedReads.ts'
import { isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { latchUnreachable, setRemoteServerFailure } from './serverStatus.ts'

export type HostFailure = {
  /** `gone`: somebody answers at the host's address, but not the host. */
  kind: 'network' | 'gone' | 'protocol' | 'other'
  message: string
}

/** What a failure means for the host's status, and how to tell the user. */
export function classifyHostFailure(error: unknown, fallbackMessage: string): HostFailure {
  if (isEndpointGoneError(error)) return { kind: 'gone', message: t('remote.server.unreachable') }
  if (isHostProtocolError(error)) return { kind: 'protocol', message: fallbackMessage }
  const kind = isHostConnectionError(error) ? 'network' : 'other'
  return { kind, message: translateErrorMessage(error) || fallbackMessage }
}

export function reportRemoteServerError(key: string, error: unknown, fallbackMessage: string): void {
  const failure = classifyHostFailure(error, fallbackMessage)
  toast.danger(failure.message)
  applyHostFailure(key, failure)
}

/** Writes a failure into the host's status, unless the host is being reached again already. */
export function applyHostFailure(key: string, { kind, message }: HostFailure): void {
  const isOffline = kind === 'network' || kind === 'gone'
  if (isOffline && isReconnectPending(key)) return
  setRemoteServerFailure(key, isOffline ? 'offline' : 'error', message)
  if (kind === 'gone') latchUnreachable(key)
}

/** The event socket of the host is being opened, or will be in a moment: it decides about the status. */
export function isReconnectPending(key: string): boolean {
  const entry = hostEventSocketRegistry.get(key)
  return entry !== undefined && (entry.connecting || entry.reconnectTimer !== undefined)
}

/** A tunnel or proxy answers in place of the host, which is no longer behind it: with a page, where the host sends JSON. */
function isEndpointGoneError(error: unknown): boolean {
  if (!(error instanceof RemoteRequestError)) return false
  const { status, cause } = error
  return status === 410 || ([404, 502, 503, 504].includes(status) && cause instanceof SyntaxError)
}

function isHostProtocolError(error: unknown): boolean {
  return (
    isBoundedReadProtocolError(error) ||
    (error instanceof RemoteRequestError && error.code === 'invalid_response')
  )
}
