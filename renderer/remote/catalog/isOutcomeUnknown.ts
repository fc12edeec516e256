import { RemoteRequestError } from '../../runtime/client/errors.ts'

/** The answer to a change was lost on the way, so the host may have carried it out. */
export function isOutcomeUnknown(error: unknown): boolean {
  if (error instanceof RemoteRequestError) return error.requestMayHaveCommitted === true
  return error instanceof Error && error.cause !== undefined && isOutcomeUnknown(error.cause)
}
