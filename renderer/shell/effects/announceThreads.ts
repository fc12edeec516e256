import type { Thread } from '../../contracts/records/threads/thread.ts'
import { msg, t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { mergeThreadStatusAttention } from '../../threads/mergeThreadStatusAttention.ts'

/** Long enough for every screen reader to take it up, and gone before the user comes across it while reading the page. */
const KEPT_MS = 1000

const NEWS = {
  finished: msg('Finished'),
  needs_approval: msg('Needs your approval'),
  needs_reply: msg('Waits for your answer'),
  error: msg('Failed'),
  answered: msg('No longer waits for you'),
}

/**
 * Tells screen readers what others see in a thread's row: a request, its end, an answer, a failure. The one region for that
 * stands beside the page, since dialogs hide the page from them. Returns the end of that.
 */
export function announceThreads(): () => void {
  const region = document.createElement('div')
  region.className = 'sr-only'
  region.ariaLive = 'polite'
  region.dataset.liveAnnouncer = 'true' // By this mark, the kit's dialogs leave it to be heard.
  document.body.append(region)

  const stop = useAppStore.subscribe(({ threads }, { threads: before }) => {
    if (threads === before) return
    for (const thread of threads) {
      const old = threadsById(before).get(thread.id)
      const news = old && old !== thread && newsOf(old, thread)
      if (!news) continue
      const line = document.createElement('p')
      line.textContent = `${thread.title}: ${t(NEWS[news])}`
      region.append(line)
      setTimeout(() => line.remove(), KEPT_MS)
    }
  })
  return () => {
    stop()
    region.remove()
  }
}

function newsOf(before: Thread, now: Thread): keyof typeof NEWS | undefined {
  const was = mergeThreadStatusAttention(before.status, before.attention)
  const is = mergeThreadStatusAttention(now.status, now.attention)
  if (was === is) return undefined
  if (is === 'needs_approval' || is === 'needs_reply' || is === 'error') return is
  // A thread that is on screen is taken for seen at once, and never called finished.
  if (was === 'working' && is === 'idle') return 'finished'
  if ((was === 'working' || was === 'launching') && is === 'finished') return 'finished'
  return was === 'needs_approval' || was === 'needs_reply' ? 'answered' : undefined
}
