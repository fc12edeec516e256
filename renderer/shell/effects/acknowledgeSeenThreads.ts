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
/** After this time without input, the user may be away, so other devices must still notify them. */
const AWAY_AFTER_MS = 180_000

/**
 * Reports to the host that the user has seen the end of a turn, so that other devices stop showing the thread
 * as new. Waits until the window has the focus, nothing covers the thread and the user is active, because
 * until then the user must still be notified. Returns a function that stops this.
 *
 * Works for the threads in panes, or for a single thread beside them (`besideId`), such as a side chat. A
 * side chat is reported in any case, because its entry in the list of threads doesn't say whether it is new.
 */
export function acknowledgeSeenThreads(besideId?: string, isInSight = isPaneInSight): () => void {
  const shownIds = (view: WorkspaceView) => (besideId ? [besideId] : shownPanes(view))
  const unacknowledged = new Set(besideId ? [besideId] : [])
  /** Threads whose failure was already reported as seen. */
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
   * Called when the user is active. Acknowledges the ends and failures of visible threads. Failures aren't
   * acknowledged before that: an agent may fail after the user has left with the thread open, and they must
   * then be notified elsewhere. Questions are never acknowledged, because notifications for them must go on
   * until they are answered.
   */
  function noteUserInput() {
    if (!document.hasFocus()) return
    lastLifeAt = Date.now()
    flush()
    const { view, threads } = useAppStore.getState()
    for (const id of shownIds(view)) {
      if (threadsById(threads).get(id)?.status !== 'error' || readFailures.has(id) || !isInSight(id)) continue
      readFailures.add(id)
      // A failure is ignored: at worst, the user is notified once more.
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
  window.addEventListener('focus', noteUserInput)
  for (const sign of SIGNS_OF_LIFE)
    window.addEventListener(sign, noteUserInput, { passive: true, capture: true })
  return () => {
    stop()
    stopWatchingSight()
    window.removeEventListener('focus', noteUserInput)
    for (const sign of SIGNS_OF_LIFE) window.removeEventListener(sign, noteUserInput, { capture: true })
  }
}
