import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { BrowserDeviceEmulation, BrowserTab } from '../../contracts/records/hosts/browser.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { runKeyedAction } from '../../remote/keyedActions.ts'
import { callHost } from '../../runtime/bridge.ts'
import {
  applyBrowserTabEdit,
  openNewBrowserTab,
  runBrowserNavigation,
  toggleBrowserBookmark,
} from '../commands.ts'
import { inMainWindow, isBrowserWindow } from '../mainWindow.ts'
import { useBrowserFindStore } from '../stores/useBrowserFindStore.ts'
import { useBrowserImportDialogStore } from '../stores/useBrowserImportDialogStore.ts'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'

export const TOOLBAR_ACTION = 'browser:toolbar'

/**
 * Runs an action of the toolbar or its menu, unless another one is still running. Meanwhile, the bookmark
 * button shows that the browser is busy.
 */
export function runBrowserToolbarAction(command: () => Promise<unknown>): void {
  ignoreFailure(runKeyedAction(TOOLBAR_ACTION, command))
}

const BROWSER_ZOOM_STEPS = [0.25, 0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3, 4, 5]
/** The tolerance for rounding errors when comparing zoom factors. */
const SAME_STEP = 0.001

export function nextZoom(command: 'zoomIn' | 'zoomOut' | 'zoomReset', current = 1): number {
  if (command === 'zoomReset') return 1
  return command === 'zoomIn'
    ? (BROWSER_ZOOM_STEPS.find((step) => step > current + SAME_STEP) ?? 5)
    : (BROWSER_ZOOM_STEPS.findLast((step) => step < current - SAME_STEP) ?? 0.25)
}

const FIRST_EMULATION: BrowserDeviceEmulation = {
  width: 1280,
  height: 720,
  deviceScaleFactor: 1,
  scale: 0.75,
  mobile: false,
  touch: false,
  preset: 'Responsive',
}

/** Runs an entry of the browser's menu. For bookmarks and recent pages, the id is the address. */
export function runBrowserMenuCommand(id: string, tab: BrowserTab | undefined): void {
  switch (id) {
    case 'newTab':
      return openNewBrowserTab()
    case 'settings':
      return ignoreFailure(openSettings())
    case 'downloads':
      return ignoreFailure(callHost('browserOpenInternalPage', { page: 'downloads' }))
    case 'passwordManager':
      return ignoreFailure(callHost('browserOpenInternalPage', { page: 'passwords' }))
    case 'importData':
      return useBrowserImportDialogStore.getState().setOpen(true)
    case 'toggleBookmark':
      return toggleBrowserBookmark()
    case 'bookmarkBar': {
      const visible = !useBrowserTabsStore.getState().bookmarkBarVisible
      return applyBrowserTabEdit({ kind: 'bookmark-bar', visible }, () =>
        callHost('browserSetBookmarkBarVisible', { visible }),
      )
    }
  }
  if (tab) runTabCommand(id, tab)
}

async function openSettings(): Promise<void> {
  await inMainWindow('openSettings')
  if (isBrowserWindow()) await callHost('focusWindow')
}

function runTabCommand(
  id: string,
  { tabId, url, internalPage, deviceEmulation, zoomFactor }: BrowserTab,
): void {
  switch (id) {
    case 'find':
      return internalPage ? undefined : useBrowserFindStore.getState().open(tabId)
    case 'print':
      return printBrowserTab(tabId)
    case 'deviceToolbar': {
      const emulation = deviceEmulation ?? FIRST_EMULATION
      return ignoreFailure(callHost('browserSetDeviceEmulation', { tabId, emulation }))
    }
    case 'zoomIn':
    case 'zoomOut':
    case 'zoomReset':
      return ignoreFailure(callHost('browserSetZoomFactor', { tabId, zoomFactor: nextZoom(id, zoomFactor) }))
    case 'screenshot':
      return runBrowserToolbarAction(() => callHost('browserCopyScreenshot', { tabId }))
    case 'hardReload':
      return runBrowserNavigation(tabId, () => callHost('browserHardReload', { tabId }))
    case 'copyUrl':
      return ignoreFailure(copyText(url))
    case 'clearHistory':
      return runBrowserToolbarAction(() => callHost('browserClearHistory', { tabId }))
    case 'clearCookies':
      return runBrowserToolbarAction(() => callHost('browserClearCookies', { tabId }))
    case 'clearCache':
      return runBrowserToolbarAction(() => callHost('browserClearCache', { tabId }))
  }
  if (id.startsWith('http')) {
    runBrowserNavigation(tabId, () => callHost('browserNavigate', { tabId, url: id }))
  }
}

export function printBrowserTab(tabId: string): void {
  const print = async () => {
    const { ok, error = '' } = await callHost('browserPrint', { tabId })
    if (!ok && !/\bcancell?ed\b/i.test(error)) throw new Error(error)
  }
  runKeyedAction(`browser:print:${tabId}`, print).catch((error: unknown) =>
    showFailure(error, { title: t("The page couldn't be printed.") }),
  )
}
