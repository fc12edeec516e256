import { isActiveThreadStatus } from '../../contracts/records/threads/threadStatus.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import { selectIsThreadShown } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * Shows a toast that offers to restore files. Hides it while its thread isn't open. Closes it once the agent
 * works again, because the toast would cover the answer, and the agent's files must not change while it
 * works.
 */
export function showWhileAtRest(threadId: string, show: (onClose: () => void) => string): void {
  let key: string | undefined
  const update = () => {
    const state = useAppStore.getState()
    const thread = threadsById(state.threads).get(threadId)
    const isOver = thread !== undefined && isActiveThreadStatus(thread.status)
    const isWanted = !isOver && selectIsThreadShown(state, threadId)
    if (isOver) stop()
    if (isWanted === (key !== undefined)) return
    const shown = key
    key = undefined
    if (shown !== undefined) toast.close(shown)
    else
      key = show(() => {
        // If `key` is still set, the toast wasn't closed by this function, but by the user or the toast's own
        // action. So don't show it again.
        if (key !== undefined) stop()
      })
  }
  const stop = useAppStore.subscribe(update)
  update()
}
