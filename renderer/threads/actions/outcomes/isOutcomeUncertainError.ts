import { RemoteRequestError } from '../../../runtime/client/errors.ts'

/**
 * Whether the host may have executed a call that failed here. Callers must then read the host's state again,
 * instead of rolling back or reporting a failure.
 */
export function isOutcomeUncertainError(error: unknown): boolean {
  if (error instanceof RemoteRequestError) return error.requestMayHaveCommitted === true
  return error instanceof Error && error.cause !== undefined && isOutcomeUncertainError(error.cause)
}

/** Whether the host accepted the command but couldn't execute it. Sent again, it would fail again. */
export function isCommandFailedError(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === 'command_failed'
}
