import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isBoundedReadProtocolError } from '../../runtime/client/boundedReads.ts'
import { isGatewayFailure, isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { withdrawOnceReached } from '../../runtime/failureReports.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServerStatus } from '../servers/types.ts'

/** Changes what is shown of a host; its rows stay. Without a message, an earlier one goes. */
export function setRemoteServerStatus(key: string, status: RemoteServerStatus, message?: string): void {
  remoteServers.setState(({ runtime }) => {
    const entry = runtime[key]
    if (!entry || (entry.status === status && entry.message === message)) return {}
    const { message: _old, ...rest } = entry
    return { runtime: { ...runtime, [key]: { ...rest, status, ...(message !== undefined && { message }) } } }
  })
}

export function setRemoteServerFailure(key: string, status: 'offline' | 'error', message: string): void {
  setRemoteServerStatus(key, status, message)
}

/*
 * A host whose address itself is gone, or that speaks another version's language, stays shown as out of reach, whatever
 * still answers there, until it is connected anew.
 */

const unreachable = new PerHost<true>()

export const isLatchedUnreachable = (key: string): boolean => unreachable.get(key) === true
export const latchUnreachable = (key: string): void => unreachable.set(key, true)
/** When the host is being connected anew, at the latest when that worked. */
export const clearUnreachableLatch = (key: string): void => void unreachable.end(key)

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
  const shown = toast.danger(failure.message)
  if (failure.kind === 'network' || failure.kind === 'gone') withdrawOnceReached(() => toast.close(shown))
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
  return status === 410 || ((status === 404 || isGatewayFailure(status)) && cause instanceof SyntaxError)
}

function isHostProtocolError(error: unknown): boolean {
  return (
    isBoundedReadProtocolError(error) ||
    (error instanceof RemoteRequestError && error.code === 'invalid_response')
  )
}
