import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isHostConnectionError } from '../../runtime/client/errors.ts'
import { wasDeclined } from '../../runtime/failureReports.ts'

const open = new Map<string, string[]>()

/** Remembers a toast about the state of an experiment, so that `closeExperimentNotices` can close it. */
export const trackExperimentNotice = (experimentId: string, key: string): void =>
  void open.set(experimentId, [...(open.get(experimentId) ?? []), key])

/** Closes the toasts about earlier attempts. Call this when the user tries again or decides differently. */
export function closeExperimentNotices(experimentId: string): void {
  for (const key of open.get(experimentId) ?? []) toast.close(key)
  open.delete(experimentId)
}

/** Shows an error. Pass a `title` that says what failed if the error's message doesn't make that clear. */
export function showExperimentFailure(experimentId: string, error: unknown, title: string | undefined): void {
  if (wasDeclined(error)) return
  // `showFailure` itself closes the message about a lost connection, for example once the same call succeeds,
  // so it isn't tracked here.
  if (isHostConnectionError(error)) return showFailure(error, { ...(title && { title }) })
  const reason = translateErrorMessage(error)
  trackExperimentNotice(
    experimentId,
    title === undefined ? toast.danger(reason) : toast.danger(title, { description: reason }),
  )
}
