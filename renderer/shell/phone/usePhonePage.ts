import { useCompactLayout } from '../../runtime/values/viewport.ts'
import type { MobileUtilityPage } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'

/** The page that a phone shows in place of its view. A wide window has none, whatever the store holds. */
export function usePhonePage(): MobileUtilityPage | null {
  const isCompact = useCompactLayout()
  return usePanelStore(({ mobileUtilityPage }) => (isCompact ? mobileUtilityPage : null))
}
