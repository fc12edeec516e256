import { isRecord } from '../../contracts/helpers/isRecord.ts'

/** Type of the message with which the worker asks a page to open a path. */
export const OPEN_PATH = 'quorvane-open-path'

/**
 * All notifications about a thread have the same tag, so that a newer one replaces the older, whether the
 * page or its worker shows them.
 */
export const notificationTag = (threadId: string): string => `quorvane-thread-${threadId}`

const MEMBERS = ['title', 'body', 'threadId', 'url'] as const
export type ThreadMessage = Record<(typeof MEMBERS)[number], string> & { silent?: unknown }

/** Reads a push message about a thread. Undefined for any other message. */
export function readThreadMessage(sent: unknown, origin: string): ThreadMessage | undefined {
  if (!isRecord(sent) || MEMBERS.some((member) => typeof sent[member] !== 'string')) return undefined
  return resolveOwnPath(sent.url, origin) ? (sent as ThreadMessage) : undefined
}

/**
 * Returns the URL of a path on this origin. Checks the origin of the resolved URL, because browsers take
 * several kinds of paths for the address of another host, not only those that start with `//`.
 */
export function resolveOwnPath(path: unknown, origin: string): string | undefined {
  if (typeof path !== 'string' || !path.startsWith('/') || /[?#]/.test(path)) return undefined
  if (!URL.canParse(path, origin)) return undefined
  const url = new URL(path, origin)
  return url.origin === origin ? url.href : undefined
}
