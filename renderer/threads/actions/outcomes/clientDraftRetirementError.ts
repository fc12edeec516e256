import { t } from '../../../frame/text/t.ts'
import { RemoteRequestError } from '../../../runtime/client/errors.ts'

/** The prompt was sent, but its draft couldn't be cleared, so the user must check before sending it again. */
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
