import { t } from '../../frame/text/t.ts'
import type { HostBridge } from '../../runtime/bridge.ts'
import type { BrowserCommand } from '../../contracts/wire/browserCommand.ts'
import type { BrowserMirrorState } from '../../contracts/wire/frames.ts'
import { readBoundedHistoryItemsPage } from '../../runtime/history/readViewedThreadHistoryPage.ts'
import { shellOwnerFor, shellOwners } from '../../runtime/routing/shellOwners.ts'
import { boundHost, whenHostBound } from './boundHost.ts'
import { pickBrowserFiles } from './pickBrowserFiles.ts'

/**
 * Functions of the desktop shell that a browser page calls on its host instead. They wait until the page has
 * a host.
 */
export const boundHostFunctions = {
  async startShell(request) {
    const client = await whenHostBound()
    const owner = shellOwnerFor('paired', boundHost()!.connectionKey)
    await shellOwners.start(request.shellId, owner, () => client.startShell(request))
  },
  async closeThread({ threadId, ...terms }) {
    const client = await whenHostBound()
    const closed = await shellOwners.close(threadId, () => client.closeShell({ threadId }))
    if (!closed.routed) await client.closeThread({ threadId, ...terms })
  },

  async refreshAgentStatuses() {
    const { refreshBoundAgentStatuses } = await import('./boundAgentStatuses.ts')
    return refreshBoundAgentStatuses()
  },
  async getAgentStatuses() {
    const { boundAgentStatuses } = await import('./boundAgentStatuses.ts')
    return { ...boundAgentStatuses(), fromCache: true }
  },

  getProfileDevices: async () => (await whenHostBound()).profileDevices(),
  getProfileCoreStats: async (request) => (await whenHostBound()).profileCoreStats(request),
  getProfileTokenStats: async (request) => (await whenHostBound()).profileTokenStats(request),
  setProfileIdentity: async (identity) => (await whenHostBound()).setProfileIdentity(identity),
  appendUsageEvents: async ({ events }) => (await whenHostBound()).appendUsageEvents(events),

  async saveClipboardImage(image) {
    const [client, { uploadClipboardImage }] = await Promise.all([whenHostBound(), import('./files.ts')])
    return uploadClipboardImage(client, image)
  },
  async saveHandoffContext({ threadId, content }) {
    const fileName = `handoff-context-${crypto.randomUUID()}.md`
    return (await whenHostBound()).uploadAttachment({
      threadId,
      fileName,
      data: new TextEncoder().encode(content),
    })
  },
  async pickFiles({ attachmentThreadId: threadId, filters }) {
    if (!threadId) throw new Error('Remote file selection requires an attachment destination.')
    const client = await whenHostBound()
    const [files, { uploadFiles }] = await Promise.all([pickBrowserFiles(filters), import('./files.ts')])
    return uploadFiles(client, threadId, files)
  },

  async dbGetThreadRuntimeItemsPage(request) {
    const { threadId, beforePosition } = request
    if (beforePosition === undefined) {
      // Use the cached conversation, which is available immediately after a reload, even if the host can't be
      // reached.
      const { readThreadSnapshot } = await import('./threadSnapshots.ts')
      const snapshot = await readThreadSnapshot(threadId)
      return { items: snapshot?.runtimeItems ?? [], nextCursor: snapshot?.runtimeNextCursor ?? null }
    }
    const client = await whenHostBound()
    const page = await readBoundedHistoryItemsPage(client, boundHost()?.connectionKey, request)
    return page ?? client.threadRuntimeItemsPage(request)
  },

  browserGetState: async () => (await whenHostBound()).browserState(),
  async browserCreateTab({ url }) {
    const { tabs, activeTabId } = await commandBrowser({ kind: 'create-tab', ...(url && { url }) })
    const tab = tabs.find(({ tabId }) => tabId === activeTabId) ?? tabs.at(-1)
    if (!tab) throw new Error(t('The desktop did not open a tab.'))
    return tab
  },
  browserCloseTab: ({ tabId }) => tellBrowser({ kind: 'close-tab', tabId }),
  browserActivateTab: ({ tabId }) => tellBrowser({ kind: 'activate-tab', tabId }),
  browserNavigate: ({ tabId, url }) => tellBrowser({ kind: 'navigate', tabId, url }),
  browserBack: ({ tabId }) => tellBrowser({ kind: 'back', tabId }),
  browserForward: ({ tabId }) => tellBrowser({ kind: 'forward', tabId }),
  browserReload: ({ tabId }) => tellBrowser({ kind: 'reload', tabId }),
  browserMoveTab: ({ tabId, targetTabId, position }) =>
    tellBrowser({ kind: 'move-tab', tabId, targetTabId, position }),
} satisfies HostBridge

async function tellBrowser(command: BrowserCommand): Promise<void> {
  await commandBrowser(command)
}

async function commandBrowser(command: BrowserCommand): Promise<BrowserMirrorState> {
  const client = await whenHostBound()
  const [state, { useBrowserMirrorStore }] = await Promise.all([
    client.browserCommand(command),
    import('../../browser/tabs/useBrowserMirrorStore.ts'),
  ])
  // Ignore the state of the browser if the page has switched to another host in the meantime.
  if (boundHost()?.client === client) useBrowserMirrorStore.getState().setState(state)
  return state
}
