import { type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { openNewBrowserTab, openStartPage, runBrowserNavigation } from '../commands.ts'
import { BrowserDownloadsPage } from '../internal/BrowserDownloadsPage.tsx'
import { BrowserPasswordsPage } from '../internal/BrowserPasswordsPage.tsx'
import { BrowserMirrorView } from '../pages/BrowserMirrorView.tsx'
import { BrowserPageHost, PagePreview } from '../pages/BrowserPageHost.tsx'
import { focusPage } from '../pages/focusPage.ts'
import { useBrowserElementPicker } from '../picker/useBrowserElementPicker.ts'
import { useBrowserFindStore } from '../stores/useBrowserFindStore.ts'
import { BrowserEmptyState } from '../tabs/BrowserEmptyState.tsx'
import { BrowserTabStrip } from '../tabs/BrowserTabStrip.tsx'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'
import { BrowserBookmarkBar } from '../toolbar/BrowserBookmarkBar.tsx'
import { BrowserToolbar } from '../toolbar/BrowserToolbar.tsx'
import { printBrowserTab } from '../toolbar/menuCommands.ts'
import { BrowserDeviceToolbarGate } from '../tools/BrowserDeviceToolbar.tsx'
import { BrowserFindBarGate } from '../tools/BrowserFindBar.tsx'
import { BrowserImportDialogGate } from '../tools/BrowserImportDialog.tsx'
import { BrowserHeader } from './BrowserHeader.tsx'
import { browserShortcut } from './browserShortcut.ts'

/** The built-in browser, used wherever it is shown: in a panel, floating, in its own window or on a phone. */
export function BrowserPanel({ visible, surface }: { visible: boolean; surface?: 'window' }) {
  const isWindow = surface === 'window'
  const isPhone = useCompactLayout()
  const isFloating = usePanelStore((state) => state.browserOverlayOpen)
  const isMaximized = usePanelStore((state) => state.browserOverlayMaximized)
  const isShown = visible || isFloating || isWindow
  const hasTabsInHeader = isWindow || (isFloating && isMaximized)
  const [preview, setPreview] = useState<string | null>(null)
  const root = useRef<HTMLDivElement>(null)

  useFirstTab(isShown)
  useEffect(() => {
    if (isFloating || isWindow) root.current?.focus({ preventScroll: true })
  }, [isFloating, isWindow])

  const toolbar = <BrowserToolbar picker={useBrowserElementPicker()} onPreviewChange={setPreview} />
  const tabs = (
    <BrowserTabStrip variant={hasTabsInHeader ? 'header' : 'row'} onCreateTab={openNewBrowserTab} />
  )
  const hasHeader = isFloating || isWindow
  return (
    <div
      ref={root}
      data-quorvane-browser
      role="group"
      aria-label={t('Browser')}
      tabIndex={-1}
      className="flex size-full min-h-0 flex-col bg-content outline-none"
      onKeyDown={handleShortcut}
    >
      {hasHeader && <BrowserHeader isWindow={isWindow} {...(hasTabsInHeader && { tabStrip: tabs })} />}
      {!isPhone && (
        <>
          {toolbar}
          {!hasTabsInHeader && tabs}
          <BrowserBookmarkBar />
        </>
      )}
      {hasClientCapability('nativeBrowserWebContents') && <BrowserDeviceToolbarGate />}
      <PageArea isShown={isShown} preview={preview} />
      {isPhone && (
        <div
          data-mobile-browser-chrome
          data-keep-clear-of-toasts
          className="quorvane-mobile-browser-chrome flex shrink-0 flex-col"
        >
          {!hasTabsInHeader && tabs}
          <BrowserBookmarkBar />
          {toolbar}
        </div>
      )}
      {hasClientCapability('nativeBrowserWebContents') && <BrowserImportDialogGate />}
    </div>
  )
}

function PageArea({ isShown, preview }: { isShown: boolean; preview: string | null }) {
  const isNative = hasClientCapability('nativeBrowserWebContents')
  const residentTabs = useBrowserTabsStore((state) => state.residentTabs)
  const activeTabId = useBrowserTabsStore((state) => state.activeTabId)
  const active = useBrowserTabsStore(({ tabs }) => tabs.find(({ tabId }) => tabId === activeTabId))
  const area = useRef<HTMLDivElement>(null)
  // If the previous tab's page had the focus, move it to this tab's page, so that the user can continue to
  // type.
  useLayoutEffect(() => {
    if (area.current?.contains(document.activeElement)) focusPage(area.current, activeTabId)
  }, [activeTabId])
  return (
    <div ref={area} className="relative min-h-0 flex-1 overflow-hidden">
      {isNative &&
        residentTabs
          .filter(({ internalPage }) => !internalPage)
          .map(({ tabId, deviceEmulation }) => (
            <BrowserPageHost
              key={tabId}
              tabId={tabId}
              visible={isShown && tabId === activeTabId}
              emulation={deviceEmulation}
              previewDataUrl={tabId === activeTabId ? preview : null}
            />
          ))}
      {!isNative && <BrowserMirrorView activeTabId={activeTabId} visible={isShown && !preview} />}
      {!isNative && preview && <PagePreview dataUrl={preview} />}
      {isNative && active?.internalPage === 'downloads' && <BrowserDownloadsPage />}
      {isNative && active?.internalPage === 'passwords' && <BrowserPasswordsPage />}
      {isNative && <BrowserFindBarGate />}
      {!active && <BrowserEmptyState onCreateTab={openNewBrowserTab} />}
    </div>
  )
}

/** Opens a first page in an empty browser, but not after the user has closed the last tab. */
function useFirstTab(isShown: boolean): void {
  const isEmpty = useBrowserTabsStore(({ initialized, tabs }) => initialized && tabs.length === 0)
  const hasTab = useBrowserTabsStore(({ tabs }) => tabs.length > 0)
  const hadTab = useRef(false)
  useEffect(() => {
    if (hasTab) hadTab.current = true
    else if (isShown && isEmpty && !hadTab.current) ignoreFailure(openStartPage())
  }, [isShown, isEmpty, hasTab])
}

function handleShortcut(event: KeyboardEvent): void {
  const { tabs, activeTabId: tabId } = useBrowserTabsStore.getState()
  const tab = tabs.find((each) => each.tabId === tabId)
  const shortcut = browserShortcut(event)
  if (!shortcut || !tab || !tabId || tab.internalPage) return
  // Windows that only mirror the host's browser, such as on a phone, support only a normal reload.
  if (shortcut !== 'reload' && !hasClientCapability('nativeBrowserWebContents')) return
  event.preventDefault()
  event.stopPropagation()
  if (shortcut === 'find') useBrowserFindStore.getState().open(tabId)
  else if (shortcut === 'print') printBrowserTab(tabId)
  else {
    const name = shortcut === 'reload' ? 'browserReload' : 'browserHardReload'
    runBrowserNavigation(tabId, () => callHost(name, { tabId }))
  }
}
