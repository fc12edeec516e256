import { isHostConnectionError } from '../../runtime/client/errors.ts'
import {
  type ReportOptions,
  wasDeclined,
  withdrawOnceItWorks,
  withdrawOnceReached,
} from '../../runtime/failureReports.ts'
import { translateErrorMessage } from '../text/describeError.ts'
import { toast, type ToastOptions } from './toast.ts'

export type FailureOptions = ToastOptions &
  ReportOptions & {
    /** What didn't happen, where the reason alone doesn't say it. The reason stands below. */
    title?: string
  }

/** Tells what a user started and what didn't work. It goes once the same call of the host works. Also a `.catch` of its own. */
export function showFailure(error: unknown, options?: FailureOptions): void {
  if (wasDeclined(error)) return
  const { title, identify, settledBy, ...others } = options ?? {}
  const reason = translateErrorMessage(error)
  const key = options
    ? toast.danger(title ?? reason, { ...(title && { description: reason }), ...others })
    : toast.danger(reason)
  const withdraw = () => toast.close(key)
  if (!title && isHostConnectionError(error)) withdrawOnceReached(withdraw)
  withdrawOnceItWorks(error, withdraw, { identify, settledBy })
}
