import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import { hostAdapterForThreadId } from '../../remote/adapters/hostAdapterFor.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { markShownThreadsSeen } from '../../state/view/shownThreads.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'

/**
 * Tells a host when the user has seen that a turn is over, so that the thread is no news on other devices either. The
 * store takes a shown thread for seen at once; the host hears of it only when the window is in front, because until
 * then the user is still to be notified. Returns the end of that.
 */
export function acknowledgeSeenThreads(): () => void {
  const unacknowledged = new Set<string>()
  let isMarking = false

  function flush() {
    if (unacknowledged.size === 0 || document.hidden || !document.hasFocus()) return
    const { view, threads } = useAppStore.getState()
    const seen = shownPanes(view).filter((threadId) => unacknowledged.delete(threadId))
    for (const host of seen.map(hostAdapterForThreadId)) {
      // At worst the thread is shown as finished once more.
      if (host) ignoreFailure(host.sendThreadCommand({ kind: 'acknowledge', threadId: host.hostId }))
    }
    const marked = markShownThreadsSeen(threads, seen)
    isMarking = true
    if (marked) useAppStore.setState({ threads: marked })
    isMarking = false
  }

  function noteFinished() {
    const { view, threads } = useAppStore.getState()
    for (const id of shownPanes(view))
      if (threadsById(threads).get(id)?.status === 'finished') unacknowledged.add(id)
    flush()
  }

  const stop = useAppStore.subscribe(({ view, threads }, before) => {
    if (isMarking || (view === before.view && threads === before.threads)) return
    for (const threadId of shownPanes(view)) {
      const was = threadsById(before.threads).get(threadId)?.status
      const hasEnded = was !== undefined && (was === 'finished' || isTurnActiveStatus(was))
      if (hasEnded && threadsById(threads).get(threadId)?.status === 'idle') unacknowledged.add(threadId)
    }
    noteFinished()
  })
  noteFinished()
  window.addEventListener('focus', flush)
  return () => {
    stop()
    window.removeEventListener('focus', flush)
  }
}
