/*
 * Builds the list of named calls through which a window drives the embedded browser. A handler
 * unpacks the request and passes it to the browser, its records, its downloads or the saved
 * passwords. Commands for a page itself, such as going back or searching its text, first await
 * `page(tabId)` and then act on the result. Writes to bookmarks, the bookmark bar and the history
 * go through `changing`, while reads of them go straight to `records`.
 */
import { procedure, type Procedure } from '../http/procedure.ts'
import { capturePicture } from './capturePicture.ts'
import type { EmbeddedBrowser } from './embeddedBrowser.ts'
import { importData, listImportSources } from './import/importData.ts'
import type { SavedPasswords } from './savedPasswords.ts'
import { findInPage, stopFinding } from './pageFind.ts'

/**
 * The calls of desktop windows to the browser. Remote clients can't use them: they only get pictures of the
 * pages and a few commands.
 */
export function browserProcedures(browser: EmbeddedBrowser, passwords: SavedPasswords): Procedure[] {
  // `page` is called below as a bare function, so it must work without `this`. The same holds for
  // `records.addBookmark` and `browser.addCookies`, which are handed over without their objects.
  const { records, downloads, page } = browser
  // Sends a protocol command that needs no parameters and drops the reply, so a window gets no
  // value back. The tab only provides the connection: clearing cookies or the cache isn't limited
  // to the site that the tab shows.
  const send = async (tabId: string, method: string): Promise<void> => {
    // The inner await gets the page and the outer one waits for the command, so a failure of
    // either rejects the call.
    await (await page(tabId)).target.send(method)
  }
  /**
   * Wraps a function that changes the bookmarks or the history, so that windows are notified. This doesn't
   * happen by itself, because neither is a part of the tabs' state.
   */
  const changing =
    <Args extends unknown[]>(change: (...args: Args) => void) =>
    (...args: Args) => {
      // The change comes first, so that windows that react to the notification read the new
      // records. If it throws, nobody is notified. The result isn't awaited, so a function passed
      // here must finish its writing before it returns.
      change(...args)
      browser.changed()
    }
  // Some results don't come back as the reply: `browserFindInPage` passes the matches to
  // `browser.tell` as a `find-result` event. `browserSuggest` fills only `history`, and its
  // `suggestions` are always empty. Renaming, colouring and collapsing a group share
  // `updateGroup`, and each passes just its own field, so that the others aren't mentioned in the
  // change.
  return [
    procedure('browserGetState', () => browser.state()),
    procedure('browserCreateTab', ({ url, activate = true, reveal = false }) =>
      browser.open(url, { activate, reveal }),
    ),
    procedure('browserOpenInternalPage', (request) => browser.openInternal(request.page)),
    procedure('browserCloseTab', ({ tabId }) => browser.closeUnlessAsked(tabId)),
    procedure('browserActivateTab', ({ tabId }) => browser.activate(tabId)),
    procedure('browserMoveTab', ({ tabId, targetTabId, position }) =>
      browser.move(tabId, targetTabId, position),
    ),
    procedure('browserAttachWebContents', ({ tabId, webContentsId }) =>
      browser.attachView(webContentsId, tabId),
    ),

    procedure('browserNavigate', ({ tabId, url }) => browser.navigate(tabId, url)),
    procedure('browserBack', async ({ tabId }) => (await page(tabId)).back()),
    procedure('browserForward', async ({ tabId }) => (await page(tabId)).forward()),
    procedure('browserReload', async ({ tabId }) => (await page(tabId)).reload()),
    procedure('browserHardReload', async ({ tabId }) => (await page(tabId)).reload(true)),
    procedure(
      'browserClearHistory',
      changing(() => records.clearHistory()),
    ),
    procedure('browserClearCookies', ({ tabId }) => send(tabId, 'Network.clearBrowserCookies')),
    procedure('browserClearCache', ({ tabId }) => send(tabId, 'Network.clearBrowserCache')),
    procedure('browserCapturePreview', async ({ tabId }) => {
      // The protocol commands go to the page's target, so take that from the page once it is
      // available.
      const { target } = await page(tabId)
      // Without a `clip`, the picture shows the visible part of the page. JPEG at reduced quality
      // keeps the text that is sent to the window short.
      const picture = await capturePicture(target, { format: 'jpeg', quality: 70 })
      // The type in this prefix must match the format requested above. Base64 adds a third to the
      // size: a picture of 90,000 bytes becomes 120,000 letters.
      return { dataUrl: `data:image/jpeg;base64,${picture.toString('base64')}` }
    }),
    procedure('browserSetZoomFactor', ({ tabId, zoomFactor }) => browser.zoom(tabId, zoomFactor)),
    procedure('browserSetDeviceEmulation', ({ tabId, emulation }) => browser.emulate(tabId, emulation)),
    procedure('browserFindInPage', async ({ tabId, ...request }) =>
      browser.tell({ type: 'find-result', result: await findInPage(await page(tabId), tabId, request) }),
    ),
    procedure('browserStopFindInPage', async ({ tabId }) => stopFinding(await page(tabId))),
    procedure('browserStartPicker', ({ tabId }) => browser.pick(tabId)),
    procedure('browserCancelPicker', () => browser.cancelPick()),

    procedure('browserSetGroupCollapsed', ({ groupId, collapsed }) =>
      browser.updateGroup(groupId, { collapsed }),
    ),
    procedure('browserRenameGroup', ({ groupId, title }) => browser.updateGroup(groupId, { title })),
    procedure('browserSetGroupColor', ({ groupId, color }) => browser.updateGroup(groupId, { color })),
    procedure('browserUngroupGroup', ({ groupId }) => browser.ungroup(groupId)),
    procedure('browserCloseGroup', ({ groupId }) => browser.closeGroup(groupId)),
    procedure('browserNewTabInGroup', async ({ groupId }) => {
      // The braces drop what `open` returns, unlike in `browserCreateTab`, which passes it on.
      await browser.open(undefined, { groupId })
    }),

    procedure('browserSuggest', ({ query }) => ({ history: records.suggest(query), suggestions: [] })),
    procedure('browserRecentHistory', ({ limit }) => records.recent(limit)),
    procedure('browserAddBookmark', changing(records.addBookmark)),
    procedure(
      'browserRemoveBookmark',
      changing(({ url }) => records.removeBookmark(url)),
    ),
    procedure(
      'browserSetBookmarkBarVisible',
      changing(({ visible }) => records.setBarVisible(visible)),
    ),

    procedure('browserGetDownloads', () => downloads.list()),

    procedure('browserListCredentials', () => passwords.list()),
    procedure('browserGetCredentialPassword', ({ id }) => ({ password: passwords.password(id) })),
    procedure('browserUpsertCredential', (credential) => passwords.save(credential)),
    procedure('browserDeleteCredential', ({ id }) => passwords.remove(id)),
    procedure('browserListImportSources', () => listImportSources(passwords)),
    procedure('browserImportData', (request) =>
      importData(request, { passwords, addCookies: browser.addCookies }),
    ),
  ]
}
