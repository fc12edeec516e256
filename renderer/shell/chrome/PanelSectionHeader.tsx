import { type LucideIcon, X } from 'lucide-react'
import { useId } from 'react'
import { t } from '../../frame/text/t.ts'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import type { DragSource } from '../drag/dragData.ts'
import { useAreaDraggable } from '../drag/useDragMember.ts'
import { HEADER_ICON_BUTTON_CLASS } from './chromeClasses.ts'
import { PanelMachineChip } from './PanelMachineChip.tsx'

type Props = { tab: RightPanelTab; icon: LucideIcon; label: string; onClose?: (() => void) | undefined }

/** The header of a panel that was dragged out of its tab strip. Dragging the header moves the panel again. */
export function PanelSectionHeader({ tab, icon: Icon, label, onClose }: Props) {
  const { ref } = useAreaDraggable({
    id: `panel-section:${useId()}`,
    type: 'panel-tab',
    data: { type: 'panel-tab', tab } satisfies DragSource,
  })
  const closeLabel = t('Close {panel}', { panel: label })
  return (
    <div className="box-content flex h-6 shrink-0 items-center justify-between border-b border-border pr-1">
      <div
        ref={ref}
        role="button"
        tabIndex={0}
        title={label}
        aria-label={t('Move {panel}', { panel: label })}
        className="flex h-full min-w-0 cursor-grab items-center gap-1.5 rounded-sm px-2 text-xs text-muted -outline-offset-2 outline-focus select-none focus-visible:outline-2"
      >
        <Icon aria-hidden className="size-3.5 shrink-0" />
        <span className="truncate">{label}</span>
        <PanelMachineChip tab={tab} />
      </div>
      {onClose && (
        <button
          type="button"
          className={HEADER_ICON_BUTTON_CLASS}
          title={closeLabel}
          aria-label={closeLabel}
          onClick={onClose}
        >
          <X />
        </button>
      )}
    </div>
  )
}
