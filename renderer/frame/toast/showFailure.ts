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
    /** Says what failed, if the reason alone doesn't. The reason becomes the description. */
    title?: string
  }

/**
 * Failures that appeared within this time stay open when the user switches threads, because they may be the
 * reason for the switch.
 */
const SEEN_AFTER_MS = 3000
const LEFT_TIMEOUT_MS = 8000

/**
 * The failure toasts that need no answer, and when each one appeared. They close after the user has left the
 * thread.
 */
const unread = new Map<string, number>()

/**
 * Shows that an action of the user failed. The toast closes once the same host call succeeds, or soon after
 * the user has switched to another thread. Can be passed to `.catch` directly.
 */
export function showFailure(error: unknown, options?: FailureOptions): void {
  if (wasDeclined(error)) return
  const { title, identify, settledBy, ...others } = options ?? {}
  const reason = translateErrorMessage(error)
  const key = options
    ? toast.danger(title ?? reason, { ...(title && { description: reason }), ...others })
    : toast.danger(reason)
  // Keep this toast open, because only its text says where the user's changes are now.
  const isLasting = isRecord(error) && error.code === 'stash_preserved'
  const isAnswerable = (others.actionProps && !others.actionProps.isCopy) || others.onPress
  if (!isLasting && !isAnswerable) closeAfterLeavingThread(key)
  const withdraw = () => toast.close(key)
  if (!title && isHostConnectionError(error)) withdrawOnceReached(withdraw)
  if (!isLasting) withdrawOnceItWorks(error, withdraw, { identify, settledBy })
}

/** Closes the toast soon after the user has left the thread. Use it for toasts that need no answer. */
export const closeAfterLeavingThread = (key: string): void => void unread.set(key, Date.now())

/**
 * Call it when the user switches threads. Closes the toasts about older failures with a delay, because the
 * user may only notice them now.
 */
export function closeSeenFailures(): void {
  for (const [key, cameAt] of unread) {
    if (Date.now() - cameAt < SEEN_AFTER_MS) continue
    unread.delete(key)
    setTimeout(() => toast.close(key), LEFT_TIMEOUT_MS)
  }
}
