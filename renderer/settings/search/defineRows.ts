import { type Message, t } from '../../frame/text/t.ts'
import { isDevBuild, isWindowsPlatform } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import type { NamedSectionId } from '../sections.ts'

/** A row of a settings page. The page shows its texts, and the search matches them. */
export type SettingsSearchEntry = {
  section: NamedSectionId
  /** The value of the row's `data-settings-anchor`: "<section>.<setting>". */
  anchor: string
  title: Message
  description?: Message
  /** More search terms. They aren't translated. */
  keywords?: string
  devOnly?: boolean
  desktopOnly?: boolean
  windowsOnly?: boolean
  /**
   * Returns whether the row is offered now, if that depends on more than the kind of window. Called on each
   * search, because the result may change.
   */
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

/** Returns the props of `SettingsRow`. */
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

/**
 * Whether this window shows the row. Used by the pages and the search, so that no result leads to a missing
 * row.
 */
export function isSettingsEntryVisible(
  entry: SettingsSearchEntry,
  { devMode, remoteSession, windows }: WindowKind = readWindowKind(),
): boolean {
  if ((entry.devOnly && !devMode) || (entry.desktopOnly && remoteSession) || (entry.windowsOnly && !windows))
    return false
  return entry.isOffered?.() ?? true
}
