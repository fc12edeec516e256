import { isActiveThreadStatus } from '../../contracts/records/threads/threadStatus.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import { selectIsThreadShown } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * Shows a toast that would otherwise cover answers until somebody closes it: only beside its thread, and until the user goes on there.
 * An agent that works with the files as they are should not have them changed under it.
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
        // By the user, or by its action.
        if (key !== undefined) stop()
      })
  }
  const stop = useAppStore.subscribe(update)
  update()
}
