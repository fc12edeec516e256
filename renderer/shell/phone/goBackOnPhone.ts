/*
 * Closes the open utility page, or goes home if there is none.
 */
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

export function goBackOnPhone(): void {
  const panels = usePanelStore.getState()
  if (panels.mobileUtilityPage) panels.closeMobileUtilityPage()
  else useAppStore.getState().openHome()
}
