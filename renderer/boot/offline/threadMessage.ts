import { isRecord } from '../../contracts/helpers/isRecord.ts'

/** The worker's question to a page whether it opens a path by itself. */
export const OPEN_PATH = 'quorvane-open-path'

/** A newer notification about a thread takes the place of the older one, whether the page or its worker shows it. */
export const notificationTag = (threadId: string): string => `quorvane-thread-${threadId}`

const MEMBERS = ['title', 'body', 'threadId', 'url'] as const
export type ThreadMessage = Record<(typeof MEMBERS)[number], string> & { silent?: unknown }

/** A push message about a thread, or nothing for any other. */
export function readThreadMessage(sent: unknown, origin: string): ThreadMessage | undefined {
  if (!isRecord(sent) || MEMBERS.some((member) => typeof sent[member] !== 'string')) return undefined
  return resolveOwnPath(sent.url, origin) ? (sent as ThreadMessage) : undefined
}

/**
 * The address of a path of this origin. Browsers take more for the start of another host than two slashes, so only the
 * resolved address tells.
 */
export function resolveOwnPath(path: unknown, origin: string): string | undefined {
  if (typeof path !== 'string' || !path.startsWith('/') || /[?#]/.test(path)) return undefined
  if (!URL.canParse(path, origin)) return undefined
  const url = new URL(path, origin)
  return url.origin === origin ? url.href : undefined
}
