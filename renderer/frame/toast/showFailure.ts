import { isRecord } from '../../contracts/helpers/isRecord.ts'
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

/** A failure that came later may be why the user was taken elsewhere. */
const SEEN_AFTER_MS = 3000
const LEFT_TIMEOUT_MS = 8000

/** When each failure came that only wants to be read. */
const unread = new Map<string, number>()

/**
 * Tells what a user started and what didn't work. It goes once the same call of the host works, or soon after its user has
 * turned to another thread. Also a `.catch` of its own.
 */
export function showFailure(error: unknown, options?: FailureOptions): void {
  if (wasDeclined(error)) return
  const { title, identify, settledBy, ...others } = options ?? {}
  const reason = translateErrorMessage(error)
  const key = options
    ? toast.danger(title ?? reason, { ...(title && { description: reason }), ...others })
    : toast.danger(reason)
  // Nothing else tells where the user's changes are now.
  const isLasting = isRecord(error) && error.code === 'stash_preserved'
  const isAnswerable = (others.actionProps && !others.actionProps.isCopy) || others.onPress
  if (!isLasting && !isAnswerable) leaveWithThread(key)
  const withdraw = () => toast.close(key)
  if (!title && isHostConnectionError(error)) withdrawOnceReached(withdraw)
  if (!isLasting) withdrawOnceItWorks(error, withdraw, { identify, settledBy })
}

/** For a toast that only wants to be read, about what the user did in the thread that they see. */
export const leaveWithThread = (key: string): void => void unread.set(key, Date.now())

/** The user has gone on: what failed before goes soon, and not at the press, which may be their first look at it. */
export function leaveFailures(): void {
  for (const [key, cameAt] of unread) {
    if (Date.now() - cameAt < SEEN_AFTER_MS) continue
    unread.delete(key)
    setTimeout(() => toast.close(key), LEFT_TIMEOUT_MS)
  }
}
