import { showFailure } from '../../../frame/toast/showFailure.ts'
import { isOutcomeUncertainError } from './isOutcomeUncertainError.ts'
import { warnUncertainThreadCommand } from './warnUncertainThreadCommand.ts'

/** Tells the user why a host did not do something, or that nobody knows yet whether it did. */
export function reportCommandFailure(error: unknown): void {
  if (isOutcomeUncertainError(error)) warnUncertainThreadCommand()
  else showFailure(error)
}
