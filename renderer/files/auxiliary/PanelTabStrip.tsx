import { Ellipsis, Lock, LockOpen } from 'lucide-react'
import { useId, useRef, useState } from 'react'
import { handleActivationKey } from '../../frame/controls/handleActivationKey.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import type { MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenu } from '../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { t } from '../../frame/text/t.ts'
import { headerIconButtonClass } from '../../shell/chrome/chromeClasses.ts'
import { PANEL_TAB_ICONS, usePanelTabLabels } from '../../shell/chrome/panelTabs.ts'
import type { DragSource } from '../../shell/drag/dragData.ts'
import { useAreaDraggable } from '../../shell/drag/useDragMember.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { partitionPanelTabs, type StripItem } from './partitionPanelTabs.ts'
import { usePanelTabStripWidth } from './usePanelTabStripWidth.ts'

type Props = {
  tabs: readonly RightPanelTab[]
  activeTab: RightPanelTab
  onSelect: (tab: RightPanelTab) => void
}

export function PanelTabStrip({ tabs, activeTab, onSelect }: Props) {
  const strip = useRef<HTMLDivElement>(null)
  const [menuAt, setMenuAt] = useState<MenuPosition>()
  const followsThread = usePanelStore((state) => state.rightPanelFollowsThread)
  const labels = {
    ...usePanelTabLabels(),
    lock: t(followsThread ? 'Keep the panel on this project' : 'Follow the focused thread'),
  }
  const icons = { ...PANEL_TAB_ICONS, lock: followsThread ? LockOpen : Lock }
  const { width, buttonPx } = usePanelTabStripWidth(strip)
  const { visible, overflowed, showTrigger } = partitionPanelTabs([...tabs, 'lock'], width, buttonPx)

  const iconOf = (item: StripItem) => {
    const Icon = icons[item]
    return <Icon aria-hidden />
  }
  const choose = (item: StripItem) =>
    item === 'lock' ? usePanelStore.getState().toggleRightPanelFollowsThread() : onSelect(item)
  return (
    <div ref={strip} className="flex min-w-0 flex-1 items-center justify-end gap-0.5">
      {visible.map((item) =>
        item === 'lock' ? (
          <IconButton key={item} size="sm" label={labels.lock} onPress={() => choose(item)}>
            {iconOf(item)}
          </IconButton>
        ) : (
          <PanelTabButton
            key={item}
            tab={item}
            label={labels[item]}
            isActive={item === activeTab}
            onPress={() => choose(item)}
          />
        ),
      )}
      {showTrigger && (
        <IconButton
          size="sm"
          label={t('More tabs')}
          aria-haspopup="menu"
          onPress={({ target }) => {
            const { left, bottom } = target.getBoundingClientRect()
            setMenuAt({ x: left, y: bottom + 4 })
          }}
        >
          <Ellipsis />
        </IconButton>
      )}
      <ResponsiveContextMenu
        label={t('More tabs')}
        position={menuAt}
        items={overflowed.map((item) => ({ id: item, label: labels[item], icon: iconOf(item) }))}
        onAction={(id) => choose(id as StripItem)}
        onClose={() => setMenuAt(undefined)}
      />
    </div>
  )
}

/** Not a `<button>`, because the tab can also be dragged to the bottom panel or into a split. */
function PanelTabButton({
  tab,
  label,
  isActive,
  onPress,
}: {
  tab: RightPanelTab
  label: string
  isActive: boolean
  onPress: () => void
}) {
  const { ref } = useAreaDraggable({
    id: `panel-tab:${useId()}`,
    type: 'panel-tab',
    data: { type: 'panel-tab', tab } satisfies DragSource,
  })
  const Icon = PANEL_TAB_ICONS[tab]
  return (
    <div
      ref={ref}
      role="button"
      tabIndex={0}
      title={label}
      aria-label={label}
      aria-current={isActive || undefined}
      className={headerIconButtonClass(isActive)}
      onClick={onPress}
      onKeyDownCapture={(event) => handleActivationKey(event, onPress, { stopPropagation: true })}
    >
      <Icon aria-hidden />
    </div>
  )
}
