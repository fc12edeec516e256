import type { ReactNode } from 'react'
import type { ButtonProps } from '../controls/Button.tsx'

export type ToastVariant = 'default' | 'accent' | 'success' | 'warning' | 'danger'

export interface ToastAction extends Omit<ButtonProps, 'children' | 'onPress' | 'className'> {
  children: ReactNode
  onPress?: () => void
  className?: string
  /** Marks an action that copies text. It is shown as a small copy icon in the toast's corner. */
  isCopy?: boolean
}

export interface ToastOptions {
  description?: ReactNode
  /** The action's button. The toast closes once the action has run. */
  actionProps?: ToastAction
  /** Called for a press anywhere on the toast, if it has no action. */
  onPress?: () => void
  /** Milliseconds; 0 keeps the toast until it is closed. */
  timeout?: number
  isLoading?: boolean
  onClose?: () => void
}

export interface ToastContent extends Omit<ToastOptions, 'timeout' | 'onClose'> {
  title: ReactNode
  variant: ToastVariant
}

interface ToastRequest {
  content: ToastContent
  timeout: number
  onClose?: () => void
}

/**
 * The component library's queue, which displays the toasts. `ToastRegion` attaches it after its first render.
 */
export interface ToastQueue {
  add(request: ToastRequest): string
  close(key: string): void
}

const DEFAULT_TIMEOUT_MS = 4000

/*
 * Any module may show a toast, including stores and start-up code, which must not load the user interface for
 * that. So toasts wait here until `ToastRegion` attaches the queue.
 */
const waiting = new Map<string, ToastRequest>()
const queueKeys = new Map<string, string>()
let queue: ToastQueue | undefined
let count = 0

function add(variant: ToastVariant, title: ReactNode, options: ToastOptions = {}): string {
  const { timeout = variant === 'danger' ? 0 : DEFAULT_TIMEOUT_MS, onClose, ...content } = options
  const key = `toast-${++count}`
  waiting.set(key, {
    content: { ...content, title, variant },
    timeout,
    onClose: () => {
      queueKeys.delete(key)
      onClose?.()
    },
  })
  flush()
  return key
}

function flush() {
  if (!queue) return
  for (const [key, request] of waiting) {
    waiting.delete(key)
    queueKeys.set(key, queue.add(request))
  }
}

export function attachToastQueue(shown: ToastQueue): void {
  queue = shown
  flush()
}

type Show = (title: ReactNode, options?: ToastOptions) => string

/**
 * A new toast without options replaces the last one of these if both have the same text. Several calls often
 * fail for the same reason, and impatient users press a button again.
 */
function show(variant: ToastVariant): Show {
  let lastPlain: { title: ReactNode; key: string } | undefined
  return (title, options) => {
    if (!options && lastPlain && lastPlain.title === title) toast.close(lastPlain.key)
    const key = add(variant, title, options)
    if (!options) lastPlain = { title, key }
    return key
  }
}

/**
 * Shows the outcome of an action. Any module can call it. `toast(…)` itself is neutral. Each call returns a
 * key for `close`.
 */
export const toast = Object.assign(show('default'), {
  info: show('accent'),
  success: show('success'),
  warning: show('warning'),
  /** Stays until the user closes it, unless a timeout is given, because a failure must not vanish unread. */
  danger: show('danger'),
  close(key: string): void {
    if (waiting.delete(key)) return
    const shown = queueKeys.get(key)
    if (shown !== undefined) queue?.close(shown)
  },
})
