import { leaveFailures } from '../../frame/toast/showFailure.ts'
import { useAppStore } from '../../state/app/store.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'

/** Who goes to another thread has done with what failed in the last. Returns the end of that. */
export const leaveFailuresBehind = (): (() => void) =>
  useAppStore.subscribe(({ view }, before) => {
    if (view === before.view) return
    const panes = shownPanes(view)
    const left = shownPanes(before.view)
    if (left.length > 0 && !left.some((pane) => panes.includes(pane))) leaveFailures()
  })
