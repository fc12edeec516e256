import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { isThreadAtWork, type Thread } from '../../../contracts/records/threads/thread.ts'
import type { PutAwayTerms } from '../../../contracts/records/threads/threadCommand.ts'
import { askToConfirm } from '../../../frame/controls/askToConfirm.ts'
import { t } from '../../../frame/text/t.ts'
import { asSeenNow } from '../../../runtime/connections/asSeenNow.ts'

/**
 * Puts threads away, which ends their agents. The user is asked first if that cuts off one in the middle of its work. Where
 * nobody was asked, the host has to look again: this window may have slept, or reach it much later.
 */
export function unlessAgentsWork(threads: readonly Thread[], putAway: (terms: PutAwayTerms) => void): void {
  const working = threads.filter(isThreadAtWork)
  const [first] = working
  const seen = asSeenNow(threads[0]?.remoteServerId)
  if (!first) return putAway({ unlessAtWork: true, ...seen })
  const question = askToConfirm({
    title: t('{count, plural, one {Stop this agent?} other {Stop these agents?}}', { count: working.length }),
    body: t(
      '{count, plural, one {"{title}" is still at work, and would be stopped in the middle of it.} other {# threads are still at work, and would be stopped in the middle of it.}}',
      { count: working.length, title: first.title },
    ),
    confirmLabel: t('Stop'),
  })
  ignoreFailure(question.then((isConfirmed) => (isConfirmed ? putAway(seen) : undefined)))
}

/**
 * For threads that are deleted, about whose agents there is no question of its own: the user sees which are at work. A side chat
 * goes with its panel in any case.
 */
export const termsAsSeen = (threads: readonly Thread[]): PutAwayTerms => ({
  ...(!threads.some((thread) => thread.parentThreadId || isThreadAtWork(thread)) && { unlessAtWork: true }),
  ...asSeenNow(threads[0]?.remoteServerId),
})

/** For threads that only go together: what the user knows of some agents says nothing about the others. */
export function termsTogether(
  threads: readonly Thread[],
  toHostId: (threadId: string) => string | undefined,
): PutAwayTerms {
  const known = threads.filter((thread) => !termsAsSeen([thread]).unlessAtWork)
  return {
    ...(known.length > 0
      ? { unlessOthersWork: known.flatMap(({ id }) => toHostId(id) ?? []) }
      : { unlessAtWork: true as const }),
    ...asSeenNow(threads[0]?.remoteServerId),
  }
}
