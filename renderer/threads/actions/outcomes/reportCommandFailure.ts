import { type FailureOptions, showFailure } from '../../../frame/toast/showFailure.ts'
import { isOutcomeUncertainError } from './isOutcomeUncertainError.ts'
import { isErrorAlreadyShown } from './shownErrors.ts'
import { warnUncertainThreadCommand } from './warnUncertainThreadCommand.ts'

/**
 * Tells the user why a host did not do something, a message that wasn't sent included, or that nobody knows yet whether it did.
 * Nothing where that was told already.
 */
export function reportCommandFailure(error: unknown, options?: FailureOptions): void {
  if (isErrorAlreadyShown(error)) return
  if (isOutcomeUncertainError(error)) warnUncertainThreadCommand(error)
  else showFailure(error, options)
}
