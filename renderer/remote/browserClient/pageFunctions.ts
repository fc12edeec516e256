/*
 * Implements functions of the host bridge with what a browser page has: fixed empty answers, the
 * window, the clipboard, `fetch` and downloads. `satisfies` checks the object against the bridge
 * type, yet callers still see the exact set of functions defined here. What the page can't do is
 * reported by throwing.
 */
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { t } from '../../frame/text/t.ts'
import { offerDownload } from '../../frame/util/offerDownload.ts'
import type { HostBridge } from '../../runtime/bridge.ts'
import { HostCallUnavailableError } from '../../runtime/hostCallUnavailable.ts'
import { getKeybindings, setKeybindings } from './browserKeybindings.ts'

/** Other protocols could run code in the page, or start another program. */
const OPENABLE = new Set(['http:', 'https:', 'mailto:'])

/**
 * Functions that the page implements itself. Those of the desktop app's database have no effect here, since a
 * browser page reads projects and threads from its hosts.
 */
export const pageFunctions = {
  dbGetProjects: async () => [],
  dbGetThreads: async () => [],
  dbGetThreadsPage: async () => ({ threads: [], nextCursor: null }),
  dbGetState: async () => null,
  dbSetState: async () => undefined,
  dbSyncAll: async () => undefined,
  dbSyncChanges: async () => undefined,
  getThreadSnapshots: async () => [],
  readTerminalScrollback: async () => '',
  getUsageLoginState: async () => ({ stored: {} }),
  sshDiscoverHosts: async () => [],
  sshDisconnect: async () => undefined,
  notifyQuickComposerMainReady: async () => undefined,
  getDroppedFilePaths: () => [],
  getKeybindings,
  setKeybindings,

  async openExternal(address) {
    const url = parseUrl(address)
    if (!url || !OPENABLE.has(url.protocol)) throw new Error(t("This address can't be opened in a browser."))
    window.open(url.href, '_blank', 'noopener,noreferrer')
  },
  focusWindow: async () => window.focus(),
  reloadRenderer: async () => location.reload(),

  async copyImageToClipboard({ data }) {
    // Browsers offer `navigator.clipboard` only in secure contexts, so a page served over plain
    // HTTP from another machine ends up here.
    if (typeof ClipboardItem === 'undefined' || !navigator.clipboard?.write) {
      throw new HostCallUnavailableError('copyImageToClipboard')
    }
    const image = new Blob([data as BlobPart], { type: 'image/png' })
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': image })])
    return true
  },
  async readLocalImageFile({ url }) {
    const response = await fetch(url)
    // `fetch` resolves for a 404 as well. Without this check, the body of an error page would be
    // returned as image bytes.
    if (!response.ok) throw new Error(`Failed to load image (${response.status})`)
    return new Uint8Array(await response.arrayBuffer())
  },
  async saveImageFile({ data, suggestedName }) {
    offerDownload(data as BlobPart, suggestedName)
    // The browser doesn't tell the page where it stores a download, so there is no path to return.
    return null
  },
} satisfies HostBridge
