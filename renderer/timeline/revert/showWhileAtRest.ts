import { isActiveThreadStatus } from '../../contracts/records/threads/threadStatus.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import { selectIsThreadShown } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * Shows a toast only while its thread is open, and until the thread is active again. Otherwise, it would
 * cover answers until the user closes it. Also, an agent's files must not change while it works with them.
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
        // The toast was closed by the user, or by its action.
        if (key !== undefined) stop()
      })
  }
  const stop = useAppStore.subscribe(update)
  update()
}
