import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { isOutcomeUncertainError } from './isOutcomeUncertainError.ts'
import { warnUncertainThreadCommand } from './warnUncertainThreadCommand.ts'

/** Tells the user why a host did not do something, or that nobody knows yet whether it did. */
export function reportCommandFailure(error: unknown): void {
  if (isOutcomeUncertainError(error)) warnUncertainThreadCommand()
  else toast.danger(translateErrorMessage(error))
}
