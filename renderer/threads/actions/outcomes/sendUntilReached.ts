import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { isHostConnectionError, OUTCOME_UNKNOWN, RemoteRequestError } from '../../../runtime/client/errors.ts'

const FIRST_WAIT_MS = 500
const LONGEST_WAIT_MS = 5000
/** A host that restarts is back by then. */
const PATIENCE_MS = 15_000

/** By the time that a change is answered later than this, its user may have gone on at another device. */
export const PROMPT_MS = 10_000

/** For a change that may arrive twice: sends it again until the host is there, and says so when that takes long. */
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
      toast.warning(t("The host can't be reached. Your change is sent once it is back."))
    waited += waitMs
  }
}

/** The host may have started anew before it could keep the change. */
const isOutcomeForgotten = (error: unknown) =>
  error instanceof RemoteRequestError && error.code === OUTCOME_UNKNOWN
