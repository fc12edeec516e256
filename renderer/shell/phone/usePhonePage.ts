import { useCompactLayout } from '../../runtime/values/viewport.ts'
import type { MobileUtilityPage } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/** Returns the page that a phone shows instead of its view. Null in a wide window, whatever the store has. */
export function usePhonePage(): MobileUtilityPage | null {
  const isCompact = useCompactLayout()
  return usePanelStore(({ mobileUtilityPage }) => (isCompact ? mobileUtilityPage : null))
}
