import { uncoverMainArea } from '../shell/layout/dismissSidePanel.ts'
import type { PanelState } from '../state/panels/panelState.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'

/** The state of the side panel before it was closed to make room for a file. */
let replaced: Partial<PanelState> | undefined

/**
 * Closes a floating side panel that covers the place where a file opens. The file may have been opened from
 * that panel.
 */
export function makeRoomForFile(): void {
  const before: PanelState = usePanelStore.getState()
  if (!uncoverMainArea()) return
  const now: PanelState = usePanelStore.getState()
  const names = Object.keys(before) as (keyof PanelState)[]
  const closed = names.filter((name) => before[name] !== now[name]).map((name) => [name, before[name]])
  // The user may select another tab while the file is open, so also store which one is selected now.
  replaced = { ...Object.fromEntries(closed), rightPanelTab: before.rightPanelTab }
}

/** Call when the user closes the editor. Reopens the side panel that was closed to make room for a file. */
export function returnToPanel(): void {
  if (replaced) usePanelStore.setState(replaced)
  forgetReplacedPanel()
}

export function forgetReplacedPanel(): void {
  replaced = undefined
}
