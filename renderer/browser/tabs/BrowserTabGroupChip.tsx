/*
 * Renders the colored chip that stands for a tab group in the strip, with its title and count. A
 * click asks the host to collapse or expand the group, and a right-click hands the pointer's
 * position to the parent, which opens the menu.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { BrowserTabGroup } from '../../contracts/records/hosts/browser.ts'
import type { MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { browserGroupColor } from './groupColors.ts'

type Props = {
  group: BrowserTabGroup
  /**
   * May be empty, in which case the chip shows only its dot and the count.
   */
  displayTitle: string
  count: number
  onContextMenu: (position: MenuPosition) => void
}

export function BrowserTabGroupChip({ group, displayTitle, count, onContextMenu }: Props) {
  // The styles below append two alpha digits to this value, which is valid CSS only for a
  // six-digit hex color.
  const color = browserGroupColor(group.color)
  return (
    <button
      type="button"
      data-xv-group={group.id}
      title={group.collapsed ? t('Expand group') : t('Collapse group')}
      aria-expanded={!group.collapsed}
      className="quorvane-overlay-header__controls flex h-7 shrink-0 items-center gap-1.5 rounded-t-md px-2 not-first:ms-1 text-xs font-medium outline-focus focus-visible:outline-2"
      style={{
        // Mix in the text color, because the group's color alone is too pale on a light background.
        color: `color-mix(in oklab, ${color}, var(--foreground) 45%)`,
        backgroundColor: `${color}2b`,
        boxShadow: `inset 0 -1px ${color}99`,
      }}
      onClick={() => ignoreFailure(setCollapsed(group, !group.collapsed))}
      onContextMenu={(event) => {
        // Keeps the platform's own context menu from opening too.
        event.preventDefault()
        onContextMenu({ x: event.clientX, y: event.clientY })
      }}
    >
      <span aria-hidden className="size-2 rounded-full" style={{ backgroundColor: color }} />
      {displayTitle && <span className="max-w-30 truncate">{displayTitle}</span>}
      <span className="tabular-nums">{count}</span>
    </button>
  )
}

/**
 * Changes nothing locally: the chip looks different only once it receives an updated group. The
 * caller must handle a rejected promise.
 */
export const setCollapsed = ({ id: groupId }: BrowserTabGroup, collapsed: boolean) =>
  callHost('browserSetGroupCollapsed', { groupId, collapsed })
