import { Suspense } from 'react'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { DeferredProjectAuxiliaryPanel } from '../shell/deferred/deferredFeatures.ts'
import { useIsSidePanelMounted } from '../shell/docks/useIsSidePanelMounted.ts'
import { usePanelVisibility } from '../state/panels/panelVisibility.ts'

/** The side panel without a terminal, for when the terminal is docked at the bottom. */
export function MainGitPanel() {
  const hasTerminalAtSide = useSharedSettingsStore((state) => state.terminalPosition === 'right')
  const { gitPanelOpen } = usePanelVisibility()
  const isMounted = useIsSidePanelMounted(gitPanelOpen)
  if (hasTerminalAtSide || !isMounted) return null
  return (
    <Suspense>
      <DeferredProjectAuxiliaryPanel includeTerminal={false} visible={gitPanelOpen} />
    </Suspense>
  )
}
