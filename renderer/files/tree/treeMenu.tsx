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

export function entryMenu(isFolder: boolean, canReveal: boolean): ContextMenuItem[] {
  return [
    ...revealItems(canReveal),
    ...(isFolder ? newEntryItems() : []),
    { id: 'copy-path', label: t('Copy path'), icon: <Copy /> },
    { id: 'copy-relative-path', label: t('Copy relative path'), icon: <Copy /> },
    { id: 'rename', label: t('Rename'), icon: <Pencil /> },
    { id: 'delete', label: t('Delete'), icon: <Trash2 />, variant: 'danger' },
  ]
}

export function rootMenu(canReveal: boolean): ContextMenuItem[] {
  return [
    ...revealItems(canReveal),
    ...newEntryItems(),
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

function revealItems(canReveal: boolean): ContextMenuItem[] {
  return canReveal ? [{ id: 'reveal', label: t('Show in file manager'), icon: <FolderOpen /> }] : []
}
