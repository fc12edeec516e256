import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isTurnActiveStatus } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { markShownThreadsSeen } from '../../state/view/shownThreads.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import type { WorkspaceView } from '../../state/view/workspaceView.ts'
import { isPaneInSight, subscribePanesInSight } from '../panes/paneInSight.ts'
import { acknowledgeEnd, acknowledgeThread } from './acknowledgeThread.ts'

const SIGNS_OF_LIFE = ['pointermove', 'pointerdown', 'wheel', 'keydown'] as const
/** Who has touched nothing for so long may have left the desk, and must be reached elsewhere. */
const AWAY_AFTER_MS = 180_000

/**
 * Tells a host when the user has seen that a turn is over, so that the thread is no news on other devices either. The
 * store takes a shown thread for seen at once; the host hears of it only when the window is in front, nothing lies over the
 * thread and somebody is there, because until then the user is still to be notified. Returns the end of that.
 *
 * It does so for the panes, or for one thread beside them. The row of a side chat doesn't say whether it is still news.
 */
export function acknowledgeSeenThreads(besideId?: string, isInSight = isPaneInSight): () => void {
  const shownIds = (view: WorkspaceView) => (besideId ? [besideId] : shownPanes(view))
  const unacknowledged = new Set(besideId ? [besideId] : [])
  /** Threads whose failure the host knows to be read. */
  const readFailures = new Set<string>()
  let isMarking = false
  let lastLifeAt = Date.now()

  function flush() {
    if (unacknowledged.size === 0 || document.hidden || !document.hasFocus()) return
    if (Date.now() - lastLifeAt > AWAY_AFTER_MS) return
    const { view, threads } = useAppStore.getState()
    const seen = shownIds(view).filter((threadId) => isInSight(threadId) && unacknowledged.delete(threadId))
    if (seen.length === 0) return
    seen.forEach(acknowledgeEnd)
    const marked = markShownThreadsSeen(threads, seen)
    isMarking = true
    if (marked) useAppStore.setState({ threads: marked })
    isMarking = false
  }

  function noteFinished() {
    const { view, threads } = useAppStore.getState()
    for (const id of shownIds(view))
      if (threadsById(threads).get(id)?.status === 'finished') unacknowledged.add(id)
    flush()
  }

  /**
   * An agent may fail after its user has left the desk with the thread open, and must then reach them elsewhere. A question
   * must do so until it is answered, whoever has read it.
   */
  function noteLife() {
    if (!document.hasFocus()) return
    lastLifeAt = Date.now()
    flush()
    const { view, threads } = useAppStore.getState()
    for (const id of shownIds(view)) {
      if (threadsById(threads).get(id)?.status !== 'error' || readFailures.has(id) || !isInSight(id)) continue
      readFailures.add(id)
      // At worst the user is told of it once more.
      ignoreFailure(acknowledgeThread(id))
    }
  }

  const stop = useAppStore.subscribe(({ view, threads }, before) => {
    if (isMarking || (view === before.view && threads === before.threads)) return
    for (const id of readFailures)
      if (threadsById(threads).get(id)?.status !== 'error') readFailures.delete(id)
    for (const threadId of shownIds(view)) {
      const was = threadsById(before.threads).get(threadId)?.status
      const hasEnded = was !== undefined && (was === 'finished' || isTurnActiveStatus(was))
      if (hasEnded && threadsById(threads).get(threadId)?.status === 'idle') unacknowledged.add(threadId)
    }
    noteFinished()
  })
  const stopWatchingSight = subscribePanesInSight(flush)
  noteFinished()
  window.addEventListener('focus', noteLife)
  for (const sign of SIGNS_OF_LIFE) window.addEventListener(sign, noteLife, { passive: true, capture: true })
  return () => {
    stop()
    stopWatchingSight()
    window.removeEventListener('focus', noteLife)
    for (const sign of SIGNS_OF_LIFE) window.removeEventListener(sign, noteLife, { capture: true })
  }
}
