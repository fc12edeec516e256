import { RemoteRequestError } from '../../../runtime/client/errors.ts'

/**
 * Whether the host may have carried out a call that failed here. Then nothing is rolled back or called failed: the
 * host's state is read again.
 */
export function isOutcomeUncertainError(error: unknown): boolean {
  if (error instanceof RemoteRequestError) return error.requestMayHaveCommitted === true
  return error instanceof Error && error.cause !== undefined && isOutcomeUncertainError(error.cause)
}

/** The host took the command and could not do it: sent again, it would fail again. */
export function isCommandFailedError(error: unknown): boolean {
  return error instanceof RemoteRequestError && error.code === 'command_failed'
}
