import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { wasDeclined } from '../../runtime/failureReports.ts'

const open = new Map<string, string[]>()

/** Remembers a toast that is about the state of an experiment. */
export const noteNotice = (experimentId: string, key: string): void =>
  void open.set(experimentId, [...(open.get(experimentId) ?? []), key])

/** Closes what was said of earlier tries. Call it when the user tries again, or decides otherwise. */
export function settleNotices(experimentId: string): void {
  for (const key of open.get(experimentId) ?? []) toast.close(key)
  open.delete(experimentId)
}

/** `title` says what didn't happen, where the reason alone doesn't. */
export function tellOfFailure(experimentId: string, error: unknown, title: string | undefined): void {
  if (wasDeclined(error)) return
  // It goes by itself once the host can be reached.
  if (isHostConnectionError(error)) return showFailure(error, { ...(title && { title }) })
  const reason = translateErrorMessage(error)
  noteNotice(
    experimentId,
    title === undefined ? toast.danger(reason) : toast.danger(title, { description: reason }),
  )
}
