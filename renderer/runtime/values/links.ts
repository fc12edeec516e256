import { parseHttpUrl } from '../../contracts/helpers/parseUrl.ts'
import { t } from '../../frame/text/t.ts'
import { onFreshPress } from '../../frame/toast/onFreshPress.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../bridge.ts'
import { isBrowserHost } from '../clientRuntime.ts'

/** For links whose opening nobody waits for: a failure is told by a toast. */
export function openExternalWithToast(url: string): void {
  callHost('openExternal', url).catch(showFailure)
}

/** Always the user's own browser: inside the desktop shell, `openExternal` may open a tab of the app. */
export async function openSystemBrowserUrl(url: string): Promise<void> {
  await callHost(isBrowserHost() ? 'openExternal' : 'openExternalNative', url)
}

/** For an address that a host was asked for after the press. */
export async function openAwaitedUrl(
  url: string,
  inShell: 'openExternal' | 'openExternalNative' = 'openExternalNative',
): Promise<void> {
  // An empty page has this one's rights: no script may be sent there.
  if (isBrowserHost() && !parseHttpUrl(url)) return openSystemBrowserUrl(url)
  await onFreshPress(async () => (isBrowserHost() ? openNewPage(url) : callHost(inShell, url)), {
    title: t('The page is ready to open.'),
    label: t('Open'),
    // An installed app on a phone may let no page follow an empty one.
    act: () => openSystemBrowserUrl(url),
  })
}

/** Of a page that is opened with "noopener" at once, nobody hears whether the browser has held it back. */
function openNewPage(url: string): void {
  const page = window.open('about:blank', '_blank')
  if (!page) throw new Error('The browser held the page back.')
  page.opener = null
  Object.assign(page.document.createElement('a'), { href: url, rel: 'noreferrer' }).click()
}
