/*
 * Shows a folder as a chip that can reveal it in the file tree or the file manager. The callbacks
 * that the parent passes decide which actions exist, and their number decides whether the chip is
 * static, acts directly or opens a menu. An open menu is nothing more than a stored position,
 * which closing clears.
 */
import { FolderOpen, FolderTree } from 'lucide-react'
import { useState, type MouseEvent } from 'react'
import { FileIcon } from '../../../frame/fileIcons/FileIcon.tsx'
import type { MenuPosition } from '../../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenu } from '../../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { useResponsiveMenuMode } from '../../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../../frame/text/t.ts'
import { pathBasename } from '../../../frame/util/paths.ts'

type Props = {
  path: string
  /** The link's text, if that isn't the path itself. */
  name?: string | undefined
  onRevealInTree?: (path: string) => void
  onShowInExplorer?: (path: string) => void
}

export function FolderPathChip({ path, name, onRevealInTree, onShowInExplorer }: Props) {
  const { mobile } = useResponsiveMenuMode()
  const [position, setPosition] = useState<MenuPosition>()
  // An action without a callback is dropped here, so the code below can go by the number of
  // actions that are left.
  const actions = [
    { id: 'tree', label: t('Show in file tree'), icon: <FolderTree />, run: onRevealInTree },
    { id: 'explorer', label: t('Show in file manager'), icon: <FolderOpen />, run: onShowInExplorer },
  ].filter(({ run }) => run)
  // The path is empty for the project's own folder, and the name then has to serve as the title.
  const title = path || name
  // A single action runs directly on mobile, but elsewhere it still opens a menu that names it.
  const hasMenu = actions.length > 1 || !mobile

  function handleClick({ currentTarget }: MouseEvent): void {
    // The menu opens at the button's left edge, 4 pixels below it. The position comes from the
    // button and not from the pointer, so a click by keyboard works too.
    const { left, bottom } = currentTarget.getBoundingClientRect()
    if (hasMenu) setPosition({ x: left, y: bottom + 4 })
    else actions[0]?.run?.(path)
  }
  const content = (
    <>
      <FileIcon isFolder path={path} className="quorvane-inline-path-chip__icon" />
      <span className="quorvane-inline-path-chip__name">{name?.trim() || path}</span>
    </>
  )
  if (actions.length === 0) {
    return (
      <span title={title} className="quorvane-inline-path-chip quorvane-inline-path-chip--static">
        {content}
      </span>
    )
  }
  return (
    <>
      <button
        type="button"
        title={title}
        aria-haspopup={hasMenu && 'menu'}
        className="quorvane-inline-path-chip"
        onClick={handleClick}
      >
        {content}
      </button>
      <ResponsiveContextMenu
        label={pathBasename(title ?? '') || t('Folder')}
        position={position}
        items={actions}
        onAction={(id) => actions.find((action) => action.id === id)?.run?.(path)}
        onClose={() => setPosition(undefined)}
      />
    </>
  )
}
