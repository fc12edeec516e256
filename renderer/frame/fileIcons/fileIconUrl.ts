import type FileIconTheme from 'virtual:file-icon-theme'
import { create } from 'zustand'
import { buildAssetBase } from '../../boot/assetBase.ts'
import { languageOfExtension } from './languageOfExtension.ts'

type Theme = typeof FileIconTheme

const useThemeStore = create<{ theme?: Theme }>(() => ({}))
let loading: Promise<void> | undefined
let assetBase: string | undefined

/** Returns the plain icon until the theme has loaded. Components use `useFileIconUrl`, which updates then. */
export function fileOrFolderIconUrl(name: string, isFolder: boolean): string {
  void loadFileIconTheme()
  const { theme } = useThemeStore.getState()
  const key = name.toLowerCase()
  const icon = theme && (isFolder ? own(theme.folderNames, key) : findFileIcon(theme, key))
  assetBase ??= buildAssetBase()
  return `${assetBase}assets/material-icons/${encodeURIComponent(icon ?? (isFolder ? 'folder' : 'file'))}.svg`
}

export function useFileIconUrl(name: string, isFolder = false): string {
  return useThemeStore(() => fileOrFolderIconUrl(name, isFolder))
}

export function loadFileIconTheme(): Promise<void> {
  return (loading ??= import('virtual:file-icon-theme').then(
    ({ default: theme }) => useThemeStore.setState({ theme }),
    // If the theme can't be loaded, the plain icons are good enough.
    () => undefined,
  ))
}

function findFileIcon(theme: Theme, name: string): string | undefined {
  const byName = own(theme.fileNames, name)
  if (byName || !name.includes('.')) return byName
  const extension = name.slice(name.lastIndexOf('.') + 1)
  return (
    own(theme.fileExtensions, name.slice(name.indexOf('.') + 1)) ??
    own(theme.fileExtensions, extension) ??
    own(theme.languageIds, languageOfExtension(extension) ?? '')
  )
}

/** Reads own properties only, because a file may be called "constructor". */
const own = (table: Record<string, string>, key: string) =>
  Object.hasOwn(table, key) ? table[key] : undefined
