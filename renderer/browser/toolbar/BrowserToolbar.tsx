import { ArrowLeft, ArrowRight, CodeXml, Crosshair, RotateCw, Star } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ContextMenu } from '../../frame/controls/menu/ContextMenu.tsx'
import type { MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../frame/text/t.ts'
import { usePendingActionsStore } from '../../remote/keyedActions.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { navigationKey, runBrowserNavigation, toggleBrowserBookmark } from '../commands.ts'
import type { ElementPicker } from '../picker/useBrowserElementPicker.ts'
import { browserActionOwnerKey, useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'
import { BrowserAddressBar } from './BrowserAddressBar.tsx'
import { BrowserMenu } from './BrowserMenu.tsx'
import { TOOLBAR_ACTION } from './menuCommands.ts'

type Props = { picker: ElementPicker; onPreviewChange: (dataUrl: string | null) => void }

export function BrowserToolbar({ picker, onPreviewChange }: Props) {
  const isPhone = useCompactLayout()
  const isNative = hasClientCapability('nativeBrowserWebContents')
  const tab = useBrowserTabsStore(({ tabs, activeTabId }) => tabs.find(({ tabId }) => tabId === activeTabId))
  const revision = useBrowserTabsStore((state) => state.ownerRevision)
  const isPageless = !tab || tab.internalPage !== undefined
  const tabId = tab?.tabId ?? ''
  const key = browserActionOwnerKey(navigationKey(tabId), revision)
  const isNavigating = usePendingActionsStore(({ pending }) => key in pending)

  const dropPreview = useEffectEvent(() => onPreviewChange(null))
  useEffect(() => () => dropPreview(), [])

  const navigate = (name: 'browserBack' | 'browserForward' | 'browserReload') => () =>
    runBrowserNavigation(tabId, () => callHost(name, { tabId }))

  const address = (
    <BrowserAddressBar
      activeTabId={tab?.tabId ?? null}
      activeUrl={tab?.internalPage ? '' : (tab?.url ?? '')}
      disabled={!tab}
      onPreviewChange={onPreviewChange}
    />
  )
  return (
    <div
      data-browser-toolbar
      className="flex min-h-9 shrink-0 flex-wrap items-center gap-1 border-b border-border px-2 py-1"
    >
      <IconButton
        size="sm"
        label={t('Back')}
        isDisabled={isPageless || !tab.canGoBack}
        onPress={navigate('browserBack')}
      >
        <ArrowLeft aria-hidden />
      </IconButton>
      <IconButton
        size="sm"
        label={t('Forward')}
        isDisabled={isPageless || !tab.canGoForward}
        onPress={navigate('browserForward')}
      >
        <ArrowRight aria-hidden />
      </IconButton>
      <IconButton size="sm" label={t('Reload')} isDisabled={isPageless} onPress={navigate('browserReload')}>
        <RotateCw aria-hidden className={isNavigating || tab?.loading ? 'animate-spin' : ''} />
      </IconButton>
      {isPhone ? <span className="flex-1" /> : <div className="flex min-w-0 flex-1">{address}</div>}
      {isNative && <BookmarkStar url={isPageless ? undefined : tab.url} />}
      {isNative && !isPhone && (
        <PickerButton picker={picker} isDisabled={isPageless && !picker.pickerActive} />
      )}
      {isNative && !isPhone && (
        <IconButton
          size="sm"
          label={t('Developer tools')}
          isActive={tab?.devToolsOpen === true}
          isDisabled={isPageless}
          onPress={() => ignoreFailure(callHost('browserToggleDevTools', { tabId }))}
        >
          <CodeXml aria-hidden />
        </IconButton>
      )}
      <BrowserMenu activeTab={tab} />
      {isPhone && <div className="quorvane-mobile-browser-address flex basis-full">{address}</div>}
    </div>
  )
}

function BookmarkStar({ url }: { url: string | undefined }) {
  const isBookmarked = useBrowserTabsStore(({ bookmarks }) =>
    bookmarks.some((bookmark) => bookmark.url === url),
  )
  const isBusy = usePendingActionsStore(({ pending }) => TOOLBAR_ACTION in pending)
  return (
    <IconButton
      size="sm"
      label={isBookmarked ? t('Remove bookmark') : t('Add bookmark')}
      isActive={isBookmarked}
      isDisabled={url === undefined || isBusy}
      onPress={toggleBrowserBookmark}
    >
      <Star
        aria-hidden
        className={`${isBookmarked ? 'fill-current text-accent' : ''} ${isBusy ? 'animate-pulse' : ''}`}
      />
    </IconButton>
  )
}

/**
 * Lets the user select an element of the web page, to add it to a thread. If several threads are possible,
 * their menu opens below the element.
 */
function PickerButton({ picker, isDisabled }: { picker: ElementPicker; isDisabled: boolean }) {
  const { pendingPickerAttachment: pending, pickerActive } = picker
  const [below, setBelow] = useState<MenuPosition>({ x: 0, y: 0 })
  const { anchorX: x, anchorY: y } = pending ?? {}
  const position = pending ? (x === undefined || y === undefined ? below : { x, y }) : undefined
  return (
    <>
      <IconButton
        size="sm"
        label={pickerActive ? t('Stop picking') : t('Pick an element')}
        isActive={pickerActive}
        isDisabled={isDisabled || pending !== null}
        onPress={({ target }) => {
          const { left, bottom } = target.getBoundingClientRect()
          setBelow({ x: left, y: bottom + 4 })
          void picker.startPicker()
        }}
      >
        <Crosshair aria-hidden />
      </IconButton>
      <ContextMenu
        position={position}
        items={picker.threadTargets.flatMap(({ threadId, title, canRouteToTerminal }) => [
          ...(canRouteToTerminal
            ? [{ id: `terminal:${threadId}`, label: title, description: t('Add to its terminal') }]
            : []),
          {
            id: `composer:${threadId}`,
            label: title,
            ...(canRouteToTerminal && { description: t('Add to its composer') }),
          },
        ])}
        onAction={(id) => {
          const colon = id.indexOf(':')
          const route = id.slice(0, colon) === 'terminal' ? 'terminal' : 'composer'
          void picker.chooseTargetForPendingPick(id.slice(colon + 1), route)
        }}
        // `cancelPendingPick` discards the picked element. If the user selects an entry, the menu closes
        // before `onAction` is called, so wait until the entry has been handled.
        onClose={() => queueMicrotask(picker.cancelPendingPick)}
      />
    </>
  )
}
