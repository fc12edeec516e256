import { mergeThreadStatusAttention } from '../../contracts/records/threads/mergeThreadStatusAttention.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { msg, t } from '../../frame/text/t.ts'
import { announce, prepareAnnouncements } from '../../frame/util/announce.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'

const NEWS = {
  finished: msg('Finished'),
  needs_approval: msg('Needs your approval'),
  needs_reply: msg('Waiting for your answer'),
  error: msg('Failed'),
  answered: msg('No longer waiting for you'),
}

/**
 * Announces to screen readers when an agent needs the user, when it no longer waits for them, and when it has
 * finished or failed. Returns a function that stops this.
 */
export function announceThreads(): () => void {
  prepareAnnouncements()
  return useAppStore.subscribe(({ threads }, { threads: before }) => {
    if (threads === before) return
    for (const thread of threads) {
      const old = threadsById(before).get(thread.id)
      const news = old && old !== thread && newsOf(old, thread)
      if (news) announce(`${thread.title}: ${t(NEWS[news])}`)
    }
  })
}

function newsOf(before: Thread, now: Thread): keyof typeof NEWS | undefined {
  const was = mergeThreadStatusAttention(before.status, before.attention)
  const is = mergeThreadStatusAttention(now.status, now.attention)
  if (was === is) return undefined
  if (is === 'needs_approval' || is === 'needs_reply' || is === 'error') return is
  // A thread on screen is marked as seen at once, and never has the status "finished". It goes from "working"
  // directly to "idle".
  if (was === 'working' && is === 'idle') return 'finished'
  if ((was === 'working' || was === 'launching') && is === 'finished') return 'finished'
  return was === 'needs_approval' || was === 'needs_reply' ? 'answered' : undefined
}
