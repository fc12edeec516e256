import type { MouseEvent, ReactNode } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'

/** Panels and commands act on the pane that has the focus. This keeps track of it. */
export function PaneFocus({ paneId, children }: { paneId: string; children: ReactNode }) {
  // Some buttons don't take the focus, which may then stay in another pane's message. If such a button opens
  // something beside the panes, this pane takes the focus, so that it opens for this pane. After other
  // buttons, such as Stop or Done, the user goes on typing in the other pane.
  function enter({ currentTarget: pane, target }: MouseEvent<HTMLElement>) {
    const isElsewhere = selectFocusedPaneId(useAppStore.getState()) !== paneId
    if (isElsewhere && (target as Element).closest('[data-opens-beside]')) pane.focus({ preventScroll: true })
  }
  return (
    <div
      role="presentation"
      tabIndex={-1}
      data-pane-id={paneId}
      className="h-full outline-none"
      onFocusCapture={() => useAppStore.getState().setFocusedPane(paneId)}
      onClickCapture={enter}
    >
      {children}
    </div>
  )
}
