import type { MouseEvent, ReactNode } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'

/** The pane with the keys is the one that panels and commands are about. */
export function PaneFocus({ paneId, children }: { paneId: string; children: ReactNode }) {
  // Some buttons leave the keys where they are. That may be another pane's message, and what they open beside the panes would
  // be that one's. Who only stops this agent, or marks its thread as done, goes on writing to the other.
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
