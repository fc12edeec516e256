import { t } from '../../frame/text/t.ts'
import { endAttempt } from './attempts.ts'
import { markErrorAlreadyShown } from '../actions/outcomes/shownErrors.ts'
import { subscribeClientSubmissions } from './changes.ts'
import { outcomeUncertainError } from './errors.ts'
import { readClientSubmission } from './submissions.ts'

/** Polls in case a change notification gets lost. */
const POLL_MS = 1000

/** Waits until another window has sent a message and stored the outcome. */
export async function waitForClientSubmission(id: string, limitMs = 600_000): Promise<void> {
  const deadline = Date.now() + limitMs
  let wake: (() => void) | undefined
  const unsubscribe = subscribeClientSubmissions(() => wake?.())
  try {
    for (;;) {
      // Listen before reading, so that no change during the read is missed.
      const changed = new Promise<void>((resolve) => {
        wake = resolve
        setTimeout(resolve, Math.min(POLL_MS, deadline - Date.now()))
      })
      const record = await readClientSubmission(id).catch((cause: unknown) => {
        throw outcomeUncertainError(cause)
      })
      if (record?.state === 'accepted') return
      if (record?.state === 'failed') throw new Error(t("The message couldn't be sent."))
      if (record?.state === 'uncertain') throw alreadyShown(outcomeUncertainError())
      if (!record || Date.now() >= deadline) throw outcomeUncertainError()
      await changed
    }
  } finally {
    unsubscribe()
    endAttempt(id)
  }
}

/**
 * The view that sent the message has already warned the user about the lost connection, and the composer offers
 * a copy of the text.
 */
function alreadyShown(error: Error): Error {
  markErrorAlreadyShown(error)
  return error
}
