import { Suspense } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import {
  DeferredDevTerminalPanel,
  DeferredGlobalTerminalPanel,
  DeferredProjectAuxiliaryPanel,
} from '../deferred/deferredFeatures.ts'
import { useHasBeenTrue } from '../../frame/util/useHasBeenTrue.ts'
import { usePanelVisibility, useTerminalPanelVisible } from '../../state/panels/panelVisibility.ts'
import { BottomDockLayout } from './BottomDockLayout.tsx'
import { useIsSidePanelMounted } from './useIsSidePanelMounted.ts'
import { useShellTabStore } from '../../terminal/shell/useShellTabStore.ts'

/**
 * The panel that contains the terminal. The user chooses in the settings whether that is a panel at the
 * bottom, or the side panel, where the terminal is one of several tabs.
 */
export function MainRightPanel() {
  const isAtSide = useSharedSettingsStore((state) => state.terminalPosition === 'right')
  const { rightPanelOpen } = usePanelVisibility()
  const isSidePanelMounted = useIsSidePanelMounted(rightPanelOpen)
  const hasBeenOpen = useHasBeenTrue(rightPanelOpen)
  if (!isAtSide) return hasBeenOpen && <BottomPanel />
  return (
    <Suspense>
      {isSidePanelMounted && <DeferredProjectAuxiliaryPanel includeTerminal visible={rightPanelOpen} />}
    </Suspense>
  )
}

function BottomPanel() {
  const isVisible = useTerminalPanelVisible()
  const isGlobal = useShellTabStore(({ source }) => source === 'global')
  return (
    <BottomDockLayout terminalVisible={isVisible}>
      <Suspense>
        {isGlobal ? (
          <DeferredGlobalTerminalPanel visible={isVisible} />
        ) : (
          <DeferredDevTerminalPanel visible={isVisible} />
        )}
      </Suspense>
    </BottomDockLayout>
  )
}
