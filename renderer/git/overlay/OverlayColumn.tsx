/*
 * Switches the column between its full form and a narrow rail. Both forms can close the page, and
 * two buttons of the rail expand the column again. The children are rendered at the same place in
 * the tree in both forms, so their state survives collapsing.
 */
import { ArrowLeft, GitCompareArrows, PanelLeftClose, PanelLeftOpen } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { OVERLAY_PAGE_COLUMN_CLASS } from '../../shell/chrome/chromeClasses.ts'
import { useSidebarCollapse } from '../../shell/frame/useSidebarCollapse.ts'

/**
 * The column beside the diffs, with the back button below it. When collapsed, it is a rail and keeps its
 * content mounted.
 */
export function OverlayColumn({ onClose, children }: { onClose: () => void; children: ReactNode }) {
  // The column has no collapsed state of its own. `inert` keeps focus and clicks out of the hidden
  // content, which `invisible` takes out of sight without removing its box. That is why the rail
  // is positioned absolutely on top of it instead of beside it.
  const { isCollapsed, collapse, expand } = useSidebarCollapse()
  return (
    <div className="relative h-full">
      <div inert={isCollapsed} className={`${OVERLAY_PAGE_COLUMN_CLASS} ${isCollapsed ? 'invisible' : ''}`}>
        {children}
        <div className="flex shrink-0 items-center justify-between border-t border-border py-1">
          <Button variant="ghost" className="text-muted" onPress={onClose}>
            <ArrowLeft />
            {t('Close review')}
          </Button>
          <IconButton label={t('Hide sidebar')} tooltipPlacement="top" onPress={collapse}>
            <PanelLeftClose />
          </IconButton>
        </div>
      </div>
      {isCollapsed && (
        <div className="absolute inset-y-0 start-0 flex flex-col gap-1 px-2 py-1">
          <IconButton
            isActive
            label={t('Changes')}
            tooltipPlacement="right"
            className="mb-auto"
            onPress={expand}
          >
            <GitCompareArrows />
          </IconButton>
          <IconButton label={t('Close review')} tooltipPlacement="right" onPress={onClose}>
            <ArrowLeft />
          </IconButton>
          <IconButton label={t('Show sidebar')} tooltipPlacement="right" onPress={expand}>
            <PanelLeftOpen />
          </IconButton>
        </div>
      )}
    </div>
  )
}
