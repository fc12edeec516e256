import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import type { BrowserTab } from '../contracts/records/hosts/browser.ts'
import { runKeyedAction } from '../remote/keyedActions.ts'
import { callHost } from '../runtime/bridge.ts'
import { isCompactLayout } from '../runtime/values/viewport.ts'
import { BROWSER_START_PAGE } from './address.ts'
import type { BrowserTabEdit } from './tabs/pendingTabEdits.ts'
import {
  beginBrowserTabEdit,
  browserActionOwnerKey,
  useBrowserTabsStore,
} from './tabs/useBrowserTabsStore.ts'
import { requestAddressFocus } from './toolbar/useAddressFocusStore.ts'

/*
 * Commands for the browser, which runs on a host. Failures aren't shown to the user, because the host's next
 * report corrects the displayed tabs anyway.
 */

const store = useBrowserTabsStore.getState

export const CREATE_TAB = 'browser:create'
export const navigationKey = (tabId: string): string => `browser:navigate:${tabId}`
export const closeKey = (tabId: string): string => `browser:close:${tabId}`

let activation: { ownerRevision: number; last: Promise<unknown> } | undefined

/**
 * Shows the tab immediately. If the user switches quickly, only the first and the last tab are sent to the
 * host.
 */
export function activateBrowserTab(tabId: string): void {
  const { ownerRevision, beginActivation } = store()
  const token = beginActivation(tabId)
  const send = async () => {
    if (!store().markActivationDispatched(token)) return
    const hasSucceeded = await callHost('browserActivateTab', { tabId }).then(
      () => true,
      () => false,
    )
    store().settleActivation(token, hasSucceeded)
  }
  const previous = activation?.ownerRevision === ownerRevision ? activation.last : undefined
  const last = previous ? previous.then(send) : send()
  const chain = { ownerRevision, last }
  activation = chain
  void last.finally(() => {
    if (activation === chain) activation = undefined
  })
}

/** Queues the commands of a tab, so that they reach its host in order. */
export function runBrowserNavigation(tabId: string, command: () => Promise<unknown>): void {
  const { ownerRevision } = store()
  const run = async () => store().ownerRevision === ownerRevision && (await command())
  ignoreFailure(
    runKeyedAction(browserActionOwnerKey(navigationKey(tabId), ownerRevision), run, { queue: true }),
  )
}

export function openStartPage(): Promise<BrowserTab> {
  const key = browserActionOwnerKey(CREATE_TAB, store().ownerRevision)
  return runKeyedAction(key, () => callHost('browserCreateTab', { url: BROWSER_START_PAGE, activate: true }))
}

/** Opens a new tab at the user's request, and focuses the address bar. */
export function openNewBrowserTab(): void {
  ignoreFailure(
    openStartPage().then(({ tabId }) => {
      // Don't take the focus from another part of the app. Don't focus the address bar on a phone either,
      // because the keyboard would cover the page.
      const { activeElement } = document
      const isElsewhere =
        activeElement !== document.body && !activeElement?.closest('[data-quorvane-browser]')
      if (!isCompactLayout() && !isElsewhere) requestAddressFocus(tabId)
    }),
  )
}

/** Shows a change before the host has applied it, and reverts it if the host refuses. */
export function applyBrowserTabEdit(edit: BrowserTabEdit, send: () => Promise<unknown>): void {
  const handle = beginBrowserTabEdit(edit)
  const run = async () => handle.dispatch() && (await send())
  runKeyedAction(browserActionOwnerKey(handle.key, store().ownerRevision), run, { queue: true }).then(
    () => handle.settle(true),
    () => handle.settle(false),
  )
}

export function closeBrowserTab(tabId: string): void {
  applyBrowserTabEdit({ kind: 'close', tabId }, () => callHost('browserCloseTab', { tabId }))
}

export function toggleBrowserBookmark(): void {
  const { tabs, activeTabId, bookmarks } = store()
  const tab = tabs.find(({ tabId }) => tabId === activeTabId)
  if (!tab || tab.internalPage) return
  const { url, title, faviconUrl } = tab
  if (bookmarks.some((bookmark) => bookmark.url === url)) {
    return applyBrowserTabEdit({ kind: 'bookmark', url }, () => callHost('browserRemoveBookmark', { url }))
  }
  const bookmark = { createdAt: Date.now(), url, title: title || url, ...(faviconUrl && { faviconUrl }) }
  applyBrowserTabEdit({ kind: 'bookmark', url, bookmark }, () => callHost('browserAddBookmark', bookmark))
}
