import { WRITTEN_BEFORE } from '../../contracts/wire/names.ts'
import { describeAgentFailure } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { offerUndo } from '../../frame/toast/offerUndo.ts'
import { addToDraft } from './followUps/addToDraft.ts'

/**
 * Some errors contain a message that the agent never received. These are the errors whose message was already
 * offered to the user, keyed by thread.
 */
const offered = new Map<string, string>()

/**
 * Returns the message that couldn't be delivered to an agent in a terminal. Only the thread's error contains
 * that text, and the next message removes the error.
 */
export function unreadMessageIn(error: string): string | undefined {
  const start = error.indexOf(WRITTEN_BEFORE)
  return start < 0 ? undefined : error.slice(start + WRITTEN_BEFORE.length)
}

export function takeUnreadMessage(threadId: string, error: string): void {
  offered.set(threadId, error)
  addToDraft(threadId, [{ kind: 'text', content: unreadMessageIn(error) ?? '' }])
}

/**
 * Some errors contain a message that the agent never read. Offers to add that text to the prompt, unless
 * `sent` already contains it. Call when the error is removed.
 */
export function offerUnreadMessage(threadId: string, error: string | undefined, sent = ''): void {
  const unread = error && unreadMessageIn(error)
  if (!unread || sent.includes(unread) || offered.get(threadId) === error) return
  offered.set(threadId, error)
  offerUndo(describeAgentFailure(error).summary, () => takeUnreadMessage(threadId, error), {
    label: t('Add to prompt'),
  })
}
