import { X } from 'lucide-react'
import { type ReactNode, Suspense } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { PanelVisibleContext } from '../../shell/chrome/panelContexts.ts'
import { PanelMachineChip } from '../../shell/chrome/PanelMachineChip.tsx'
import { PanelSectionHeader } from '../../shell/chrome/PanelSectionHeader.tsx'
import { PANEL_TAB_ICONS, usePanelTabLabels } from '../../shell/chrome/panelTabs.ts'
import { titleBarAreaStyle } from '../../shell/chrome/titleBar.ts'
import { PanelDockDropZone } from '../../shell/drag/PanelDockDropZone.tsx'
import type { RightPanelSplit, RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { PanelTabStrip } from './PanelTabStrip.tsx'

export type AuxiliaryPanelFrameProps = {
  visible: boolean
  tabs: readonly RightPanelTab[]
  activeTab: RightPanelTab
  split: RightPanelSplit | null
  /** The content of the open tabs. It stays mounted while another tab is shown. */
  contents: Partial<Record<RightPanelTab, ReactNode>>
  title: ReactNode
  /** Rendered beside the title. */
  actions: ReactNode
  /** A line about the conversation with an agent, for tabs that show one. Rendered below the header. */
  conversationLine: ReactNode
  onSelectTab: (tab: RightPanelTab) => void
  onClose: () => void
}

export function AuxiliaryPanelFrame(props: AuxiliaryPanelFrameProps) {
  const { visible, activeTab, contents, conversationLine, onSelectTab } = props
  const labels = usePanelTabLabels()
  const split = props.split?.tab === activeTab ? null : props.split
  return (
    <div className="flex size-full min-h-0 flex-col">
      <div className="flex shrink-0 items-center gap-1 pr-2 pl-3" style={titleBarAreaStyle()}>
        <h2 className="max-w-2/5 truncate text-sm font-medium">{props.title}</h2>
        <PanelMachineChip tab={activeTab} />
        {props.actions}
        <PanelTabStrip tabs={props.tabs} activeTab={activeTab} onSelect={onSelectTab} />
        <IconButton size="sm" label={t('Close panel')} onPress={props.onClose}>
          <X />
        </IconButton>
      </div>
      {conversationLine && (
        <div className="shrink-0 truncate px-3 pb-1 text-xs text-muted">{conversationLine}</div>
      )}
      <PanelDockDropZone zone="right-panel" className="relative flex min-h-0 flex-1 flex-col">
        {(Object.keys(contents) as RightPanelTab[]).map((tab) => {
          const isSplit = tab === split?.tab
          const isShown = isSplit || tab === activeTab
          const place =
            isSplit && (split.placement === 'top' ? 'order-first border-b' : 'order-last border-t')
          return (
            contents[tab] && (
              <section
                key={tab}
                aria-label={labels[tab]}
                hidden={!isShown}
                className={`flex min-h-0 flex-1 flex-col border-border ${place || ''}`}
              >
                {isSplit && (
                  <PanelSectionHeader
                    tab={tab}
                    icon={PANEL_TAB_ICONS[tab]}
                    label={labels[tab]}
                    onClose={closeSplit}
                  />
                )}
                <PanelVisibleContext value={visible && isShown}>
                  <div className="min-h-0 flex-1">
                    <Suspense fallback={<CenteredLoader size="md" />}>{contents[tab]}</Suspense>
                  </div>
                </PanelVisibleContext>
              </section>
            )
          )
        })}
        {!contents[activeTab] && (
          <EmptyState
            icon={PANEL_TAB_ICONS[activeTab]}
            title={t('Nothing is open here.')}
            className="min-h-0 flex-1"
          >
            {props.tabs.includes(activeTab) && (
              <Button variant="secondary" onPress={() => onSelectTab(activeTab)}>
                {t('Open {panel}', { panel: labels[activeTab] })}
              </Button>
            )}
          </EmptyState>
        )}
      </PanelDockDropZone>
    </div>
  )
}

const closeSplit = () => usePanelStore.getState().setRightPanelSplit(null)
