import type { MouseEvent, ReactNode } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'

/** The pane with the keys is the one that panels and commands are about. */
export function PaneFocus({ paneId, children }: { paneId: string; children: ReactNode }) {
  // Some buttons leave the keys where they are. That may be another pane's message, and they would open what is that one's.
  // Those of a composer open nothing: who stops this agent goes on writing to the other.
  function enter({ currentTarget: pane, target }: MouseEvent<HTMLElement>) {
    const isElsewhere = selectFocusedPaneId(useAppStore.getState()) !== paneId
    const opens = pane.contains(target as Node) && !(target as Element).closest('[data-quorvane-composer]')
    if (isElsewhere && opens) pane.focus({ preventScroll: true })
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
