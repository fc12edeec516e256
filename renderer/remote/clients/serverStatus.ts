import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isBoundedReadProtocolError } from '../../runtime/client/boundedReads.ts'
import { isGatewayFailure, isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { hostEventSocketRegistry } from '../../runtime/connections/hostEventSocketRegistry.ts'
import { withdrawOnceReached } from '../../runtime/failureReports.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServerRuntime, RemoteServerStatus } from '../servers/types.ts'

/**
 * Sets a host's status and keeps its projects and threads. Without `message`, the current message is removed.
 */
export function setRemoteServerStatus(key: string, status: RemoteServerStatus, message?: string): void {
  setState(key, { status, ...(message !== undefined && { message }) })
}

/** Shows that the host no longer accepts this device. */
export const setSessionExpired = (key: string): void => setState(key, expiredSession())

export const expiredSession = () =>
  ({ status: 'error', message: t('remote.session.expired'), isExpired: true }) as const

function setState(key: string, state: Pick<RemoteServerRuntime, 'status' | 'message' | 'isExpired'>): void {
  remoteServers.setState(({ runtime }) => {
    const entry = runtime[key]
    if (!entry || (entry.status === state.status && entry.message === state.message)) return {}
    const { message: _old, isExpired: _too, ...rest } = entry
    return { runtime: { ...runtime, [key]: { ...rest, ...state } } }
  })
}

export function setRemoteServerFailure(key: string, status: 'offline' | 'error', message: string): void {
  setRemoteServerStatus(key, status, message)
}

/*
 * Hosts that count as unreachable until they are reconnected, even if something responds at their address:
 * the address no longer leads to the host, the host has an incompatible version, or its event socket doesn't
 * open.
 */

const unreachable = new PerHost<true>()

export const isLatchedUnreachable = (key: string): boolean => unreachable.get(key) === true
export const latchUnreachable = (key: string): void => unreachable.set(key, true)
/** Stops treating a host as unreachable. Call this when it is being reconnected, or has connected. */
export const clearUnreachableLatch = (key: string): void => void unreachable.end(key)

export type HostFailure = {
  /** `gone` means that something responds at the host's address, but not the host itself. */
  kind: 'network' | 'gone' | 'protocol' | 'other'
  message: string
}

/** Determines the kind of a failure, which decides about the host's status, and the message for the user. */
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

/**
 * Shows a failure in the host's status, except for connection errors while the host is already being
 * reconnected.
 */
export function applyHostFailure(key: string, { kind, message }: HostFailure): void {
  const isOffline = kind === 'network' || kind === 'gone'
  if (isOffline && isReconnectPending(key)) return
  setRemoteServerFailure(key, isOffline ? 'offline' : 'error', message)
  if (kind === 'gone') latchUnreachable(key)
}

/** Whether the host's event socket is connecting or will do so soon. The socket then sets the status. */
export function isReconnectPending(key: string): boolean {
  const entry = hostEventSocketRegistry.get(key)
  return entry !== undefined && (entry.connecting || entry.reconnectTimer !== undefined)
}

/**
 * Whether a tunnel or proxy responds because it can't reach the host. Its response is a page instead of JSON.
 */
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
