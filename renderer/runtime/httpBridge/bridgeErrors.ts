import type { HttpBridgeFrame } from '../../contracts/wire/httpBridge.ts'
import { certificateMismatchError, hostUnreachableError, RemoteRequestError } from '../client/errors.ts'

export function bridgeCancellationError(): Error {
  return new DOMException('The remote request was cancelled.', 'AbortError')
}

/**
 * The error for a connection that was lost during a request. It has no `requestPhase`, because nobody knows
 * how far the request got: the host may have processed it.
 */
export function connectionLostError(cause: unknown): RemoteRequestError {
  return new RemoteRequestError(hostUnreachableError().message, 0, 'network', { cause })
}

export function mapBridgeError({ code, message }: Extract<HttpBridgeFrame, { kind: 'error' }>): Error {
  if (code === 'cancelled') return bridgeCancellationError()
  if (code === 'certificate_fingerprint_mismatch') return certificateMismatchError()
  if (code !== 'overloaded') return new Error(message)
  return new RemoteRequestError(message, 429, code, {
    requestPhase: 'presend',
    requestMayHaveCommitted: false,
  })
}
