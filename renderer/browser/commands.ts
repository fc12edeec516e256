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
 * How the browser's controls reach its host. No failure is told: what the host reports next shows how things stand.
 */

const store = useBrowserTabsStore.getState

export const CREATE_TAB = 'browser:create'
export const navigationKey = (tabId: string): string => `browser:navigate:${tabId}`
export const closeKey = (tabId: string): string => `browser:close:${tabId}`

let activation: { ownerRevision: number; last: Promise<unknown> } | undefined

/** Shows the tab at once. Of several quick choices only the first and the last reach the host. */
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

/** The commands of one tab reach its host in the order given. */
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

/** For who asks for one, and goes on with its address. */
export function openNewBrowserTab(): void {
  ignoreFailure(
    openStartPage().then(({ tabId }) => {
      // On a phone that would cover the page with a keyboard. Whoever works elsewhere by now stays there.
      const { activeElement } = document
      const isElsewhere =
        activeElement !== document.body && !activeElement?.closest('[data-quorvane-browser]')
      if (!isCompactLayout() && !isElsewhere) requestAddressFocus(tabId)
    }),
  )
}

/** Shows the change before the host has made it, and takes it back if the host refuses. */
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
