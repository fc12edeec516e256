import { toast, type ToastOptions } from './toast.ts'

const told = new Map<string, string>()

/**
 * Shows a failure that doesn't come from a host call. `subject` identifies what has failed, such as the
 * microphone. The toast closes with the next failure of the same subject, or when `clearSubjectFailure` is
 * called.
 */
export function showSubjectFailure(subject: string, title: string, options?: ToastOptions): string {
  clearSubjectFailure(subject)
  const key = toast.danger(title, options)
  told.set(subject, key)
  return key
}

/**
 * Closes the toast about a failed subject, such as the microphone. Call this when the subject works again, or
 * is being retried.
 */
export function clearSubjectFailure(subject: string): void {
  const key = told.get(subject)
  told.delete(subject)
  if (key !== undefined) toast.close(key)
}
