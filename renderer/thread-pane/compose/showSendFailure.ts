/*
 * Reports a failed send to the user, unless that error has been shown already.
 */
import { reportCommandFailure } from '../../threads/actions/outcomes/reportCommandFailure.ts'
import { isErrorAlreadyShown } from '../../threads/actions/outcomes/shownErrors.ts'

export function showSendFailure(error: unknown): void {
  if (!isErrorAlreadyShown(error)) reportCommandFailure(error)
}
