import { uncoverMainArea } from '../shell/layout/dismissSidePanel.ts'
import type { PanelState } from '../state/panels/panelState.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'

/** What the panels held that a file has taken the place of. */
let replaced: Partial<PanelState> | undefined

/** Where a file opens, such as one of the panel's own. */
export function makeRoomForFile(): void {
  const before: PanelState = usePanelStore.getState()
  if (!uncoverMainArea()) return
  const now: PanelState = usePanelStore.getState()
  const names = Object.keys(before) as (keyof PanelState)[]
  const closed = names.filter((name) => before[name] !== now[name]).map((name) => [name, before[name]])
  // Another tab may be opened over the file meanwhile.
  replaced = { ...Object.fromEntries(closed), rightPanelTab: before.rightPanelTab }
}

/** For who closes the file and goes on where it was opened. */
export function returnToPanel(): void {
  if (replaced) usePanelStore.setState(replaced)
  forgetReplacedPanel()
}

export function forgetReplacedPanel(): void {
  replaced = undefined
}
