import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { isHostConnectionError, OUTCOME_UNKNOWN, RemoteRequestError } from '../../../runtime/client/errors.ts'

const FIRST_WAIT_MS = 500
const LONGEST_WAIT_MS = 5000
/** How long to wait for the host before notifying the user. Long enough for a host to restart. */
const PATIENCE_MS = 15_000

/**
 * If the host confirms a change later than this, the user may have continued on another device. The change
 * must then not affect newer work.
 */
export const PROMPT_MS = 10_000

/** Retries an idempotent change until the host can be reached. Notifies the user if that takes long. */
export async function sendUntilReached<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  let waited = 0
  for (let waitMs = FIRST_WAIT_MS; ; waitMs = Math.min(2 * waitMs, LONGEST_WAIT_MS)) {
    try {
      return await send()
    } catch (error) {
      if (!isHostConnectionError(error) && !isOutcomeForgotten(error)) throw error
    }
    await new Promise((resolve) => setTimeout(resolve, waitMs))
    if (waited < PATIENCE_MS && waited + waitMs >= PATIENCE_MS)
      toast.warning(t("The host can't be reached. Your change will be sent once it is back."))
    waited += waitMs
  }
}

/** Whether the host can't say if it has made the change, for example because it has restarted. */
const isOutcomeForgotten = (error: unknown) =>
  error instanceof RemoteRequestError && error.code === OUTCOME_UNKNOWN
