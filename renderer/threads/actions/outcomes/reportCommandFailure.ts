import { type FailureOptions, showFailure } from '../../../frame/toast/showFailure.ts'
import { isOutcomeUncertainError } from './isOutcomeUncertainError.ts'
import { isErrorAlreadyShown } from './shownErrors.ts'
import { warnUncertainThreadCommand } from './warnUncertainThreadCommand.ts'

/**
 * Shows why a command or message failed on its host, or that its outcome is unknown. No-op if the
 * error was already shown.
 */
export function reportCommandFailure(error: unknown, options?: FailureOptions): void {
  if (isErrorAlreadyShown(error)) return
  if (isOutcomeUncertainError(error)) warnUncertainThreadCommand(error)
  else showFailure(error, options)
}
