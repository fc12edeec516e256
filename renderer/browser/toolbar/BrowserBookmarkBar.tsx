/*
 * Draws the bookmarks held in the tabs store as a row of buttons, and sends clicks to the host
 * without changing the store itself. Choosing a bookmark loads it in the active tab, and a failure
 * there is ignored. A failed removal is passed to `showFailure`.
 */
import { X } from 'lucide-react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { BrowserTabIcon } from '../tabs/BrowserTabIcon.tsx'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'

export function BrowserBookmarkBar() {
  const isVisible = useBrowserTabsStore((state) => state.bookmarkBarVisible)
  // Includes bookmark edits that the host hasn't confirmed yet. The address serves as the React
  // key below, so it must be unique in the list.
  const bookmarks = useBrowserTabsStore((state) => state.bookmarks)
  // Null if no tab is active; clicking a bookmark then does nothing.
  const tabId = useBrowserTabsStore((state) => state.activeTabId)
  // Stays below the store hooks, because React needs the same hooks to run on every render, even
  // while the bar is hidden.
  if (!isVisible) return null
  return (
    <div className="flex h-7 shrink-0 items-center gap-1 overflow-x-auto border-b border-border px-2 text-xs">
      {bookmarks.length === 0 && <span className="text-muted">{t('No bookmarks yet')}</span>}
      {bookmarks.map(({ url, title, faviconUrl }) => (
        <div
          key={url}
          className="group/bookmark relative flex max-w-45 shrink-0 items-center rounded-md hover:bg-row-hover"
        >
          <button
            type="button"
            title={url}
            className="flex h-6 min-w-0 items-center gap-1.5 rounded-md px-2 outline-focus focus-visible:outline-2 pointer-coarse:pe-6"
            onClick={() => tabId && ignoreFailure(callHost('browserNavigate', { tabId, url }))}
          >
            <BrowserTabIcon faviconUrl={faviconUrl} />
            <span className="truncate">{title || url}</span>
          </button>
          <IconButton
            size="sm"
            label={t('Remove bookmark')}
            className="absolute end-0 bg-surface opacity-0 group-focus-within/bookmark:opacity-100 group-hover/bookmark:opacity-100 pointer-coarse:opacity-100 [--button:--spacing(5)]"
            onPress={() => void callHost('browserRemoveBookmark', { url }).catch(showFailure)}
          >
            <X aria-hidden />
          </IconButton>
        </div>
      ))}
    </div>
  )
}
