import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { isThreadAtWork, type Thread } from '../../../contracts/records/threads/thread.ts'
import type { PutAwayTerms } from '../../../contracts/records/threads/threadCommand.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { t } from '../../../frame/text/t.ts'
import { type Seen, seenNow } from '../../../runtime/connections/seenNow.ts'

/**
 * Archives threads, marks them as done, or does something else that ends their agents (`putAway`). Asks the
 * user first if any agent is working. If none seems to be, the host must check that again (`unlessAtWork`),
 * because this window may be out of date, or its request may reach the host much later. The question names the
 * agents as they are when it opens, so `seen` is from that moment, too.
 */
export function confirmStoppingAgents(
  threads: readonly Thread[],
  putAway: (terms: PutAwayTerms, seen: Seen) => void,
): void {
  const working = threads.filter(isThreadAtWork)
  const [first] = working
  const seen = seenNow()
  const terms = seen(threads[0]?.remoteServerId)
  if (!first) return putAway({ unlessAtWork: true, ...terms }, seen)
  const question = askToConfirm({
    title: t('{count, plural, one {Stop this agent?} other {Stop these agents?}}', { count: working.length }),
    body: t(
      '{count, plural, one {“{title}” is still working and will be interrupted.} other {# threads are still working and will be interrupted.}}',
      { count: working.length, title: first.title },
    ),
    confirmLabel: t('Stop'),
  })
  ignoreFailure(question.then((isConfirmed) => (isConfirmed ? putAway(terms, seen) : undefined)))
}

/**
 * Returns the conditions under which a host may delete or archive these threads, or mark them as done. If the
 * user sees an agent working, the host may stop it. Otherwise, the host must refuse if an agent has started
 * since (`unlessAtWork`). A side chat may always be deleted, even if its agent is working.
 */
export const termsAsSeen = (threads: readonly Thread[], seen: Seen): PutAwayTerms => ({
  ...(!threads.some((thread) => thread.parentThreadId || isThreadAtWork(thread)) && { unlessAtWork: true }),
  ...seen(threads[0]?.remoteServerId),
})

/**
 * Returns the conditions under which a host may remove threads that have to be removed together. The host may
 * stop the agents that the user sees working, but must refuse if any other agent is working.
 */
export function termsTogether(
  threads: readonly Thread[],
  seen: Seen,
  toHostId: (threadId: string) => string | undefined,
): PutAwayTerms {
  const known = threads.filter((thread) => !termsAsSeen([thread], seen).unlessAtWork)
  return {
    ...(known.length > 0
      ? { unlessOthersWork: known.flatMap(({ id }) => toHostId(id) ?? []) }
      : { unlessAtWork: true as const }),
    ...seen(threads[0]?.remoteServerId),
  }
}
