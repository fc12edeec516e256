/*
 * Offers a place to drop a panel tab while the bottom panel is closed. The outer component checks
 * the terminal position and the type of the drag, so the drop zone is mounted just for the length
 * of a tab drag. The inner one reads where the tab would dock and marks that half.
 */
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { usePanelVisibility } from '../../state/panels/panelVisibility.ts'
import { useDragSource, usePanelDockPlacement } from '../drag/dragState.ts'
import { PanelDockDropZone } from '../drag/PanelDockDropZone.tsx'

/** A drop zone that replaces the closed bottom panel while the user drags a tab. */
export function BottomDockDropStrip() {
  const isAtBottom = useSharedSettingsStore((state) => state.terminalPosition === 'bottom')
  const isTabDragged = useDragSource()?.type === 'panel-tab'
  return isAtBottom && isTabDragged && <Strip />
}

function Strip() {
  const placement = usePanelDockPlacement('bottom-panel')
  // Despite its name, this flag also covers the bottom panel. When that is open, BottomDockLayout
  // provides the `bottom-panel` zone itself.
  if (usePanelVisibility().rightPanelOpen) return null
  const boxes = { left: t('Left'), right: t('Right') }
  return (
    <PanelDockDropZone
      zone="bottom-panel"
      highlight={false}
      className="absolute inset-x-0 bottom-0 z-30 flex h-32 gap-2 bg-content/90 p-2"
    >
      {Object.entries(boxes).map(([side, label]) => (
        <div
          key={side}
          className={`grid flex-1 place-items-center rounded-md border text-xs ${side === placement ? 'border-accent bg-accent-soft text-accent-soft-foreground' : 'border-dashed border-muted text-muted'}`}
        >
          {label}
        </div>
      ))}
    </PanelDockDropZone>
  )
}
