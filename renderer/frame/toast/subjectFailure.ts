import { toast, type ToastOptions } from './toast.ts'

const told = new Map<string, string>()

/** Tells of a failure that no call of the host explains. It goes with the next report on its subject, or once that is settled. */
export function tellFailure(subject: string, title: string, options?: ToastOptions): string {
  settleFailure(subject)
  const key = toast.danger(title, options)
  told.set(subject, key)
  return key
}

/** It works by now, or is being tried again. */
export function settleFailure(subject: string): void {
  const key = told.get(subject)
  told.delete(subject)
  if (key !== undefined) toast.close(key)
}
