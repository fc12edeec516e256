import { parseHttpUrl } from '../../contracts/helpers/parseUrl.ts'
import { t } from '../../frame/text/t.ts'
import { withUserActivation } from '../../frame/toast/withUserActivation.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../bridge.ts'
import { isBrowserHost } from '../clientRuntime.ts'

/** Opens a link without the caller waiting for it. Failures are shown in a toast. */
export function openExternalWithToast(url: string): void {
  callHost('openExternal', url).catch(showFailure)
}

/**
 * Opens an address in the user's own browser. In the desktop shell, `openExternal` may open a tab of the app
 * instead.
 */
export async function openSystemBrowserUrl(url: string): Promise<void> {
  await callHost(isBrowserHost() ? 'openExternal' : 'openExternalNative', url)
}

/**
 * Opens an address that a host returned after the user's click. Browsers may block a page that opens so late,
 * so the user can be asked to click again.
 */
export async function openAwaitedUrl(
  url: string,
  inShell: 'openExternal' | 'openExternalNative' = 'openExternalNative',
): Promise<void> {
  // The address is loaded into a blank page that this page opens. A script URL would run there with the
  // rights of this page, so never load it that way.
  if (isBrowserHost() && !parseHttpUrl(url)) return openSystemBrowserUrl(url)
  await withUserActivation(async () => (isBrowserHost() ? openNewPage(url) : callHost(inShell, url)), {
    title: t('The page is ready to open.'),
    label: t('Open'),
    // After another click, the browser lets this page open the address directly. Don't use a blank page
    // again, because an app that is installed on a phone may not be able to load the address there.
    act: () => openSystemBrowserUrl(url),
  })
}

/**
 * Opens a blank page, and then loads the address there. `window.open` with "noopener" always returns null, so
 * this function couldn't find out whether the browser has blocked the page.
 */
function openNewPage(url: string): void {
  const page = window.open('about:blank', '_blank')
  if (!page) throw new Error('The browser held the page back.')
  page.opener = null
  Object.assign(page.document.createElement('a'), { href: url, rel: 'noreferrer' }).click()
}
