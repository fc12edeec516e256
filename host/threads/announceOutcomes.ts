import { NOTIFIED_OUTCOMES, type ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import { mergeThreadStatusAttention } from '../../renderer/contracts/records/threads/mergeThreadStatusAttention.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'

/** If a queued message follows within this time, the end of the turn isn't announced. */
const SETTLE_MS = 400

/** English texts, for notifications that no client has translated. */
export const OUTCOME_WORDS: Record<ThreadNotice['outcome'], string> = {
  finished: 'Finished',
  needs_approval: 'Needs your approval',
  needs_reply: 'Waiting for your answer',
  error: 'Failed',
}

/**
 * Tells all clients when a thread has finished, failed or asks something. Each client decides whether to
 * notify the user, by its own settings and by what it shows. Call the returned function when a thread's
 * status changes, but not when the user has stopped the agent.
 */
export function announceOutcomes(host: HostContext): (before: Thread, after: Thread) => void {
  const { catalog } = host
  const waiting = new Map<string, ReturnType<typeof setTimeout>>()
  return (before, { id: threadId, status, attention }) => {
    if (status === before.status) return
    clearTimeout(waiting.get(threadId))
    waiting.delete(threadId)
    const shownStatus = mergeThreadStatusAttention(status, attention)
    const outcome = NOTIFIED_OUTCOMES.find((notified) => notified === shownStatus)
    if (!outcome) return
    const announce = () => {
      waiting.delete(threadId)
      const thread = readUnlessClosed(catalog, threadId)
      // Another status means that the user has already seen the outcome. Archived
      // and done threads are no news either.
      if (!thread || thread.archived || thread.done) return
      if (mergeThreadStatusAttention(thread.status, thread.attention) !== outcome) return
      announceOutcome(host, thread, outcome)
    }
    waiting.set(threadId, setTimeout(announce, SETTLE_MS).unref())
  }
}

export function readUnlessClosed(catalog: HostContext['catalog'], threadId: string): Thread | undefined {
  try {
    return catalog.thread(threadId)
  } catch {
    return undefined // The host has stopped in the meantime, so there is no client to notify.
  }
}

export function announceOutcome(
  { events, settings }: Pick<HostContext, 'events' | 'settings'>,
  { id: threadId, projectId, title, presentationMode }: Thread,
  outcome: ThreadNotice['outcome'],
): void {
  const isTerminal = presentationMode === 'terminal'
  const { remotePushEnabled, remotePushRedactContent } = settings.read()
  const onPairedDevices = remotePushEnabled ? remotePushRedactContent && 'outcome' : 'nothing'
  events.publish({
    type: 'remote-user-notification',
    threadId,
    projectId,
    title,
    outcome,
    isTerminal,
    ...(onPairedDevices && { onPairedDevices }),
  })
}
