import { type Message, t } from '../../frame/text/t.ts'
import { isDevBuild, isWindowsPlatform } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { NamedSectionId } from '../sections.ts'

/** One row of a settings page: the page shows its texts, and the search finds it by them. */
export type SettingsSearchEntry = {
  section: NamedSectionId
  /** The `data-settings-anchor` of the row: "<section>.<setting>". */
  anchor: string
  title: Message
  description?: Message
  /** Not translated. */
  keywords?: string
  devOnly?: boolean
  desktopOnly?: boolean
  windowsOnly?: boolean
  /** For a row that depends on more than the kind of window. Asked at each search. */
  isOffered?: () => boolean
}

export function defineRows<Name extends string>(
  section: NamedSectionId,
  rows: Record<Name, Omit<SettingsSearchEntry, 'section' | 'anchor'>>,
): Record<Name, SettingsSearchEntry> {
  const entries = (Object.keys(rows) as Name[]).map((name) => [
    name,
    { ...rows[name], section, anchor: `${section}.${name}` },
  ])
  return Object.fromEntries(entries) as Record<Name, SettingsSearchEntry>
}

/** What `SettingsRow` takes of a row. */
export const rowProps = ({ anchor, title, description }: SettingsSearchEntry) => ({
  anchorId: anchor,
  title: t(title),
  description: description && t(description),
})

export type WindowKind = { devMode?: boolean; remoteSession?: boolean; windows?: boolean }

export const readWindowKind = (): WindowKind => ({
  devMode: isDevBuild(),
  remoteSession: isRemoteHttpWebsocketTransport(),
  windows: isWindowsPlatform(),
})

/** Pages and search ask the same question, so that no result leads to a row that isn't there. */
export function isSettingsEntryVisible(
  entry: SettingsSearchEntry,
  { devMode, remoteSession, windows }: WindowKind = readWindowKind(),
): boolean {
  if ((entry.devOnly && !devMode) || (entry.desktopOnly && remoteSession) || (entry.windowsOnly && !windows))
    return false
  return entry.isOffered?.() ?? true
}
