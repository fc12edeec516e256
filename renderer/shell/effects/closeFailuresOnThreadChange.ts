import { closeSeenFailures } from '../../frame/toast/showFailure.ts'
import { useAppStore } from '../../state/app/store.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'

/** Closes older error toasts when the user switches to another thread. Returns a function that stops this. */
export const closeFailuresOnThreadChange = (): (() => void) =>
  useAppStore.subscribe(({ view }, before) => {
    if (view === before.view) return
    const panes = shownPanes(view)
    const left = shownPanes(before.view)
    if (left.length > 0 && !left.some((pane) => panes.includes(pane))) closeSeenFailures()
  })
