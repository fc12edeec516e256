/*
 * Turns a thread's status, its attention state and the caller's activity flags into one translated
 * label. `statusMessage` makes the choice through an ordered list of tests, and the exported
 * function translates the result.
 */
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { type Message, msg } from '../../../frame/text/t.ts'

export type ThreadStatusFlags = {
  isConnecting?: boolean
  hasBackgroundActivity?: boolean
  isWaitingForBackground?: boolean
}

const WORKING = msg('Working')

/**
 * A thread's state in a word or two. A state that this client doesn't know is shown as the host spells it.
 */
export function ThreadStatusLabel(
  thread: Pick<Thread, 'status' | 'attention' | 'sessionRef'>,
  translate: (message: Message) => string,
  flags: ThreadStatusFlags = {},
): string {
  const message = statusMessage(thread, flags)
  return message ? translate(message) : thread.status
}

function statusMessage(
  { status, attention, sessionRef }: Pick<Thread, 'status' | 'attention' | 'sessionRef'>,
  { isConnecting, hasBackgroundActivity, isWaitingForBackground }: ThreadStatusFlags,
): Message | undefined {
  // Either field can carry these states. A thread with status `idle` and attention `needs_reply`
  // reads "Needs a reply", because this test comes before the one for `idle`.
  const is = (state: string) => status === state || attention === state
  // The order of the tests is the priority. `isConnecting` hides even an error, and an error hides
  // a pending approval. A launching thread that already has a `sessionRef` is connecting, not
  // starting.
  if (isConnecting || (status === 'launching' && sessionRef)) return msg('Connecting')
  if (status === 'launching') return msg('Starting')
  if (status === 'inactive') return msg('Inactive')
  if (status === 'error') return msg('Error')
  if (is('needs_approval')) return msg('Needs approval')
  if (is('needs_reply')) return msg('Needs a reply')
  if (isWaitingForBackground) return msg('Waiting for background work')
  if (status === 'finished') return hasBackgroundActivity ? WORKING : msg('Finished')
  if (is('working')) return WORKING
  if (status === 'idle') return hasBackgroundActivity ? WORKING : msg('Idle')
  return undefined
}
