import type { MouseEvent, ReactNode } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'

/** Remembers which pane has the focus, because panels and commands act on that pane. */
export function PaneFocus({ paneId, children }: { paneId: string; children: ReactNode }) {
  // Pressing some buttons doesn't move the focus, which may still be in another pane. If such a button opens
  // a panel, focus this pane first, because the panel belongs to the focused pane. Other buttons, such as
  // Stop, must not interrupt the user's typing in the other pane.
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
