import { t } from '../../../frame/text/t.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'

/** The prompt was sent, but its draft could not be put away: the user must not send it again unseen. */
export function clientDraftRetirementError(
  cause: unknown,
  requestMayHaveCommitted = true,
): RemoteRequestError {
  return new RemoteRequestError(
    t("The draft couldn't be closed on every device. Check whether it was sent before you send it again."),
    409,
    'client_draft_retirement_failed',
    {
      cause,
      requestMayHaveCommitted,
    },
  )
}
