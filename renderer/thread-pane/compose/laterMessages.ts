import { t } from '../../frame/text/t.ts'
import { TUNNEL_MS } from '../../runtime/client/timeLimits.ts'
import { getThread } from '../../state/selectors/records.ts'
import { withTimeLimit } from '../../threads/actions/outcomes/withTimeLimit.ts'
import { outcomeUnknownMessage } from '../../threads/submissions/errors.ts'
import { findOutWhetherArrived } from '../../threads/submissions/findOutWhetherArrived.ts'
import { readClientSubmission } from '../../threads/submissions/submissions.ts'
import type { MessageFate } from './messageFate.ts'
import { isHostAway } from './notices/useIsHostAway.ts'

/*
 * Holds back messages while it is unknown whether an earlier one has arrived. A later message must not reach
 * the agent alone, because it may be the "and then" to something that the agent never received.
 */

/** How long a connected host has to report what became of a message. Some hosts never report it. */
const FATE_LIMIT_MS = 10_000
const LOOK_MS = 1000

/**
 * Promises that are pending while it is unknown whether a thread's last message has reached the host. Later
 * messages wait for them. Keyed by thread.
 */
const pendingFates = new Map<string, Promise<unknown>>()
/** The times at which messages were found to be lost, keyed by thread. */
const lossKnownAt = new Map<string, number>()

export function holdLaterMessages(threadId: string, fate: Promise<MessageFate | undefined>): void {
  const known = fate.then((told) => {
    if (told === 'lost') lossKnownAt.set(threadId, performance.now())
  })
  const held = Promise.race([known, hostHadTime(threadId)])
  pendingFates.set(threadId, held)
  void held.then(() => pendingFates.get(threadId) === held && pendingFates.delete(threadId))
}

/** Whether a message would have to wait until it is known whether an earlier one has arrived. */
export const isHeldBack = (threadId: string): boolean => pendingFates.has(threadId)

async function hostHadTime(threadId: string): Promise<void> {
  for (let leftMs = FATE_LIMIT_MS; leftMs > 0;) {
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
    if (!isHostAway(getThread(threadId)?.remoteServerId)) leftMs -= LOOK_MS
  }
}

/**
 * Finds out whether the host has a message that still waits for its agent. No conversation shows such a
 * message yet.
 */
export async function fateOfStagedMessage(
  threadId: string,
  submissionId: string,
): Promise<MessageFate | undefined> {
  do {
    const record = await readClientSubmission(submissionId).catch(() => undefined)
    // Stop if other code has already found out whether the message arrived. If it was lost, the user is
    // already being offered its text.
    if (record?.state !== 'uncertain') return undefined
    const hasArrived = await findOutWhetherArrived(record)
    if (hasArrived !== undefined) return hasArrived ? 'arrived' : 'lost'
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
  } while (pendingFates.has(threadId))
  return undefined
}

/**
 * Call before sending a message. Rejects if an earlier one got lost and the user didn't know that yet when
 * pressing Enter, because the new message may refer to the lost one.
 */
export async function requireEarlierArrived(threadId: string, sentAt: number): Promise<void> {
  // If it is still unknown after a while whether the earlier message has arrived, don't send this one.
  await withTimeLimit(pendingFates.get(threadId) ?? Promise.resolve(), TUNNEL_MS).catch(() => {
    throw new Error(outcomeUnknownMessage())
  })
  if (sentAt < (lossKnownAt.get(threadId) ?? -Infinity))
    throw new Error(t("Your previous message didn't arrive, so this one wasn't sent either."))
}
