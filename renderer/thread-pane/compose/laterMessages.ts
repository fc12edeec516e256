import { t } from '../../frame/text/t.ts'
import type { ShownMessage } from '../../threads/actions/input/shownMessages.ts'
import { withTimeLimit } from '../../threads/actions/outcomes/withTimeLimit.ts'
import { learnMessageFate, type MessageFate } from './messageFate.ts'

/*
 * A message may get lost on its way, which is known only when the connection is back. What was sent after it must not
 * reach the agent alone: it may be the "and then" to something that the agent never read.
 */

/** By then the connection has broken again, and the next send tells. */
const FATE_LIMIT_MS = 10_000

/** By thread, while nobody knows whether its last message has arrived. */
const uncertain = new Map<string, Promise<unknown>>()
/** By thread, when one was found to be lost. */
const lossKnownAt = new Map<string, number>()

export function holdLaterMessages(message: ShownMessage): void {
  const { threadId } = message
  const known = new Promise<MessageFate>((resolve) => learnMessageFate(message, resolve)).then((fate) => {
    if (fate === 'lost') lossKnownAt.set(threadId, performance.now())
  })
  const held = withTimeLimit(known, FATE_LIMIT_MS).catch(() => undefined)
  uncertain.set(threadId, held)
  void held.then(() => uncertain.get(threadId) === held && uncertain.delete(threadId))
}

/** Rejects for a message that was sent when nobody knew yet that the one before it is lost. */
export async function requireEarlierArrived(threadId: string, sentAt: number): Promise<void> {
  await uncertain.get(threadId)
  if (sentAt < (lossKnownAt.get(threadId) ?? -Infinity))
    throw new Error(t("Your message before this one didn't arrive, so neither was sent."))
}
