import { useEffect } from 'react'
import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import {
  BrowserEventSchema,
  type BrowserDownload,
  type BrowserEvent,
} from '../contracts/records/hosts/browser.ts'
import { t } from '../frame/text/t.ts'
import { toast } from '../frame/toast/toast.ts'
import { selectBrowserPanelAvailable } from '../remote/browserClient/selectBoundServer.ts'
import { useRemoteServersStore } from '../remote/servers/store.ts'
import { callHost, readBridge } from '../runtime/bridge.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { showBrowser } from './placement/showBrowser.ts'
import { useBrowserCredentialsStore } from './stores/useBrowserCredentialsStore.ts'
import { useBrowserDownloadsStore } from './stores/useBrowserDownloadsStore.ts'
import { useBrowserFindStore } from './stores/useBrowserFindStore.ts'
import { useBrowserTabsStore } from './tabs/useBrowserTabsStore.ts'

/**
 * Keeps this window's state of the browser in sync with its host. Use it once in each window that shows the
 * browser.
 */
export function useBrowserSync(): void {
  const isAvailable = useRemoteServersStore(selectBrowserPanelAvailable)
  useEffect(() => (isAvailable ? followBrowser() : undefined), [isAvailable])
}

function followBrowser(): () => void {
  let isStopped = false
  let hasState = false
  const unsubscribe = readBridge()?.onBrowserEvent?.((event) => {
    const parsed = BrowserEventSchema.safeParse(event)
    if (!parsed.success) return
    if (parsed.data.type === 'state') hasState = true
    applyBrowserEvent(parsed.data)
  })
  ignoreFailure(
    callHost('browserGetState').then((state) => {
      // Ignore this answer if an event has already reported the state, because the event is newer.
      if (!isStopped && !hasState) useBrowserTabsStore.getState().setState(state)
    }),
  )
  return () => {
    isStopped = true
    unsubscribe?.()
  }
}

export function applyBrowserEvent(event: BrowserEvent): void {
  const tabs = useBrowserTabsStore.getState()
  switch (event.type) {
    case 'state': {
      const panels = usePanelStore.getState()
      // The browser panel closes together with the last tab. Check `residentTabs` for this, because a tab
      // that the user has just closed is already missing in `tabs`.
      const hadTabs = tabs.residentTabs.length > 0
      tabs.setState(event.state)
      if (event.state.extracted && isMainWindow()) panels.setBrowserOverlayOpen(false)
      if (hadTabs && event.state.tabs.length === 0) {
        panels.setBrowserOverlayOpen(false)
        panels.setBrowserPanelOpen(false)
      }
      return
    }
    case 'open-panel':
      if (isMainWindow() && !tabs.extracted) showBrowser(event.mode)
      return
    case 'tab-updated':
      return tabs.upsertTab(event.tab)
    case 'tab-attention':
      return tabs.setAttention(event.tabId)
    case 'find-open-requested':
      return useBrowserFindStore.getState().open(event.tabId)
    case 'find-result':
      return useBrowserFindStore.getState().applyResult(event.result)
    case 'download-updated': {
      const { downloads, upsertDownload } = useBrowserDownloadsStore.getState()
      const before = downloads.find(({ id }) => id === event.download.id)
      upsertDownload(event.download)
      if (!isMainWindow()) return
      if (!before && event.download.state === 'paused') notifyOfferedDownload(event.download)
      if (before?.state === 'progressing') notifyDownloadEnded(event.download)
      return
    }
    case 'download-removed':
      return useBrowserDownloadsStore.getState().removeDownload(event.downloadId)
    case 'credentials-updated':
      return useBrowserCredentialsStore.getState().invalidate()
    case 'automation-active':
      return tabs.setAutomationActive(event.active)
    case 'picker-cancelled':
      return tabs.setPickerActive(false)
    case 'usage-login-confirmation':
      return tabs.setUsageLoginConfirmation(event.request)
    case 'usage-login-confirmation-closed':
      return tabs.clearUsageLoginConfirmation(event.requestId)
    case 'usage-login-device-code':
      return tabs.setUsageLoginDeviceCode(event.deviceCode)
    case 'usage-login-device-code-cleared':
      return tabs.clearUsageLoginDeviceCode(event.providerId)
  }
}

const showDownloads = () => ({
  children: t('Downloads'),
  onPress: () => ignoreFailure(callHost('browserOpenInternalPage', { page: 'downloads' })),
})

/**
 * Shows a notification when a download has ended, because users rarely have the page with their downloads
 * open.
 */
function notifyDownloadEnded({ filename, state }: BrowserDownload): void {
  if (state === 'completed')
    toast.success(t('Saved {name}.', { name: filename }), { actionProps: showDownloads() })
  if (state === 'interrupted')
    toast.danger(t("The file couldn't be downloaded"), {
      description: filename,
      actionProps: showDownloads(),
    })
}

let offer: string | undefined

/**
 * Notifies the user that a web page has started a download by itself. If a page starts several, only one
 * notification is shown.
 */
function notifyOfferedDownload({ filename }: BrowserDownload): void {
  if (offer !== undefined) toast.close(offer)
  offer = toast.warning(t('A page wants to save a file'), {
    description: filename,
    timeout: 15_000,
    actionProps: showDownloads(),
  })
}

const isMainWindow = () => readBridge()?.windowKind === 'main'
