import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { isAnswerMissing, RemoteRequestError } from '../../../runtime/client/errors.ts'

/** Warns that a command failed with an unknown outcome. */
export function warnUncertainThreadCommand(error: unknown): void {
  if (isHostsAnswer(error)) showFailure(error)
  else
    toast.warning(t('The connection was lost while the command was being sent. Checking what the host did…'))
}

/** Whether the error is the host's own answer, which says what went wrong. */
function isHostsAnswer(error: unknown): boolean {
  if (error instanceof RemoteRequestError)
    return !isAnswerMissing(error) && !['request_failed', 'cancelled'].includes(error.code)
  return error instanceof Error && error.cause !== undefined && isHostsAnswer(error.cause)
}
