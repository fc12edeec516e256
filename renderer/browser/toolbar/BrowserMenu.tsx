import {
  Bookmark,
  Camera,
  Clock,
  Copy,
  Download,
  Ellipsis,
  Import,
  KeyRound,
  PanelTop,
  Plus,
  Printer,
  RotateCw,
  Scan,
  Search,
  Settings2,
  Smartphone,
  Trash2,
  ZoomIn,
  ZoomOut,
} from 'lucide-react'
import { useState } from 'react'
import type { BrowserTab } from '../../contracts/records/hosts/browser.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import type { ContextMenuEntry, MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenu } from '../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { BrowserTabIcon } from '../tabs/BrowserTabIcon.tsx'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'
import { runBrowserMenuCommand } from './menuCommands.ts'

const MOST_RECENT = 10

export function BrowserMenu({ activeTab }: { activeTab: BrowserTab | undefined }) {
  const [position, setPosition] = useState<MenuPosition>()
  const [recent, setRecent] = useState<{ url: string; title: string }[]>([])
  const isNative = hasClientCapability('nativeBrowserWebContents')
  const open = async (button: Element) => {
    const { right, bottom } = button.getBoundingClientRect()
    if (isNative) setRecent(await callHost('browserRecentHistory', { limit: MOST_RECENT }).catch(() => []))
    setPosition({ x: right - 220, y: bottom + 4 })
  }
  return (
    <>
      <IconButton size="sm" label={t('Browser menu')} onPress={({ target }) => void open(target)}>
        <Ellipsis aria-hidden />
      </IconButton>
      <ResponsiveContextMenu
        label={t('Browser')}
        position={position}
        items={isNative ? nativeEntries(activeTab, recent) : mirrorEntries(activeTab)}
        onAction={(id) => runBrowserMenuCommand(id, activeTab)}
        onClose={() => setPosition(undefined)}
      />
    </>
  )
}

const newTab = (): ContextMenuEntry => ({ id: 'newTab', label: t('New tab'), icon: <Plus aria-hidden /> })
const copyAddress = (tab: BrowserTab | undefined): ContextMenuEntry => ({
  id: 'copyUrl',
  label: t('Copy address'),
  icon: <Copy aria-hidden />,
  isDisabled: !tab?.url,
})

/** Returns the menu for windows that only mirror the host's browser. They support only a few commands. */
const mirrorEntries = (tab: BrowserTab | undefined): ContextMenuEntry[] => [newTab(), copyAddress(tab)]

function nativeEntries(
  tab: BrowserTab | undefined,
  recent: readonly { url: string; title: string }[],
): ContextMenuEntry[] {
  const { bookmarks, bookmarkBarVisible } = useBrowserTabsStore.getState()
  const isDisabled = !tab || tab.internalPage !== undefined
  const isBookmarked = bookmarks.some(({ url }) => url === tab?.url)
  const addresses = (id: string, label: string, icon: React.ReactNode, pages: typeof recent) =>
    pages.length > 0
      ? [
          {
            type: 'submenu' as const,
            id,
            label,
            icon,
            items: pages.map(({ url, title }) => ({
              id: url,
              label: title || url,
              icon: <BrowserTabIcon faviconUrl={bookmarks.find((each) => each.url === url)?.faviconUrl} />,
            })),
          },
        ]
      : []
  return [
    newTab(),
    { type: 'separator' },
    { id: 'find', label: t('Find in page'), icon: <Search aria-hidden />, isDisabled },
    { id: 'zoomIn', label: t('Zoom in'), icon: <ZoomIn aria-hidden />, isDisabled },
    { id: 'zoomOut', label: t('Zoom out'), icon: <ZoomOut aria-hidden />, isDisabled },
    {
      id: 'zoomReset',
      label: t('Actual size'),
      icon: <Scan aria-hidden />,
      isDisabled,
      trailingContent: (
        <span className="text-xs text-muted tabular-nums">{Math.round((tab?.zoomFactor ?? 1) * 100)} %</span>
      ),
    },
    {
      id: 'deviceToolbar',
      label: t('Show the device toolbar'),
      icon: <Smartphone aria-hidden />,
      isDisabled,
    },
    { type: 'separator' },
    {
      id: 'toggleBookmark',
      label: isBookmarked ? t('Remove bookmark') : t('Add bookmark'),
      icon: <Bookmark aria-hidden />,
      isDisabled,
    },
    ...addresses('bookmarks', t('Bookmarks'), <Bookmark aria-hidden />, bookmarks),
    ...addresses('recent', t('Recently visited'), <Clock aria-hidden />, recent),
    {
      id: 'bookmarkBar',
      label: bookmarkBarVisible ? t('Hide the bookmark bar') : t('Show the bookmark bar'),
      icon: <PanelTop aria-hidden />,
    },
    { type: 'separator' },
    { id: 'downloads', label: t('Downloads'), icon: <Download aria-hidden /> },
    { id: 'passwordManager', label: t('Passwords'), icon: <KeyRound aria-hidden /> },
    { id: 'importData', label: t('Import browser data'), icon: <Import aria-hidden /> },
    { type: 'separator' },
    copyAddress(tab),
    { id: 'screenshot', label: t('Copy a screenshot of the page'), icon: <Camera aria-hidden />, isDisabled },
    { id: 'print', label: t('Print'), icon: <Printer aria-hidden />, isDisabled },
    { id: 'hardReload', label: t('Reload without cache'), icon: <RotateCw aria-hidden />, isDisabled },
    {
      type: 'submenu',
      id: 'clear',
      label: t('Clear'),
      icon: <Trash2 aria-hidden />,
      items: [
        { id: 'clearHistory', label: t('History'), isDisabled },
        { id: 'clearCookies', label: t('Cookies'), isDisabled },
        { id: 'clearCache', label: t('Cache'), isDisabled },
      ],
    },
    { type: 'separator' },
    { id: 'settings', label: t('Browser settings'), icon: <Settings2 aria-hidden /> },
  ]
}
