/*
 * Builds the context menus of the file tree as lists of items, whose ids select the commands in
 * `projectTreeActions.ts`. Actions that aren't available are left out instead of being disabled,
 * so a read-only tree offers nothing that creates, renames or deletes.
 */
import {
  ChevronsDownUp,
  Copy,
  FilePlus,
  FolderOpen,
  FolderPlus,
  Pencil,
  RefreshCw,
  Trash2,
} from 'lucide-react'
import type { ContextMenuItem } from '../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../frame/text/t.ts'

type Rights = { canReveal: boolean; isReadOnly: boolean }

/**
 * Only folders offer new entries, because the commands use the target's path as the parent folder.
 */
export function entryMenu(isFolder: boolean, { canReveal, isReadOnly }: Rights): ContextMenuItem[] {
  return [
    ...revealItems(canReveal),
    ...(isFolder && !isReadOnly ? newEntryItems() : []),
    { id: 'copy-path', label: t('Copy path'), icon: <Copy /> },
    { id: 'copy-relative-path', label: t('Copy relative path'), icon: <Copy /> },
    ...(isReadOnly ? [] : changeItems()),
  ]
}

/**
 * The root folder itself can't be renamed or deleted here, even if the tree is writable.
 */
export function rootMenu({ canReveal, isReadOnly }: Rights): ContextMenuItem[] {
  return [
    ...revealItems(canReveal),
    ...(isReadOnly ? [] : newEntryItems()),
    { id: 'collapse-all', label: t('Collapse all'), icon: <ChevronsDownUp /> },
    { id: 'refresh', label: t('Refresh'), icon: <RefreshCw /> },
  ]
}

export function newEntryItems(): ContextMenuItem[] {
  return [
    { id: 'new-file', label: t('New file'), icon: <FilePlus /> },
    { id: 'new-folder', label: t('New folder'), icon: <FolderPlus /> },
  ]
}

const changeItems = (): ContextMenuItem[] => [
  { id: 'rename', label: t('Rename'), icon: <Pencil /> },
  { id: 'delete', label: t('Delete'), icon: <Trash2 />, variant: 'danger' },
]

/**
 * Returns an empty list instead of undefined, so that the callers can spread it.
 */
function revealItems(canReveal: boolean): ContextMenuItem[] {
  return canReveal ? [{ id: 'reveal', label: t('Show in file manager'), icon: <FolderOpen /> }] : []
}
