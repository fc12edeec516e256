/*
 * Asks the host which actions a thread's session supports and gives the answer to a component as
 * one of four states. The caller passes the key from `sessionActionIdentity`, and a changed key
 * causes another read.
 */
import * as z from 'zod'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { isProcedureRefused } from '../../runtime/client/errors.ts'

export type SessionActionInventory =
  | { state: 'loading' | 'unsupported' }
  | { state: 'ready'; actionIds: string[] }
  | { state: 'failed'; message: string }

/** Returns a key that changes when the thread gets another session, whose actions may differ. */
export function sessionActionIdentity(thread: Thread): string {
  const { id, agentKind, remoteServerId, remoteId, sessionRef, presentationMode } = thread
  // A string compares by value, so a new thread object with the same fields doesn't cause another
  // read.
  return JSON.stringify([
    id,
    agentKind,
    remoteServerId,
    remoteId,
    sessionRef?.providerSessionId,
    sessionRef?.executionIdentity,
    presentationMode,
  ])
}

/** The actions that a session supports. Read once per session. */
export function useSessionActionInventory(threadId: string, identity: string) {
  const { value, isLoading, reload } = useLoaded([threadId, identity], () => readInventory(threadId))
  // Hides the old value during a reload, so that actions of the previous session aren't offered
  // for the new one.
  const inventory: SessionActionInventory = (!isLoading && value) || { state: 'loading' }
  return { inventory, retryInventory: () => void reload() }
}

/**
 * Turns a failed call into a state instead of rejecting. A refused procedure counts as
 * unsupported, so only other errors carry a message.
 */
async function readInventory(threadId: string): Promise<SessionActionInventory> {
  const list = readBridge()?.listThreadSessionActions
  if (!list) return { state: 'unsupported' }
  try {
    // Only the ids are checked and kept. One entry without a string id fails the whole answer.
    const answer = z
      .object({ actions: z.array(z.object({ id: z.string() })) })
      .safeParse(await list({ threadId }))
    if (!answer.success) return { state: 'failed', message: t('thread.sessionActionFailed') }
    return { state: 'ready', actionIds: answer.data.actions.map(({ id }) => id) }
  } catch (error) {
    return isProcedureRefused(error)
      ? { state: 'unsupported' }
      : { state: 'failed', message: translateErrorMessage(error) }
  }
}
