import { parseUrl } from '../contracts/helpers/parseUrl.ts'
import { showFailure } from '../frame/toast/showFailure.ts'
import { callHost } from '../runtime/bridge.ts'
import { isBrowserHost } from '../runtime/clientRuntime.ts'
import { openAwaitedUrl, openExternalWithToast } from '../runtime/values/links.ts'
import { isCompactLayout } from '../runtime/values/viewport.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'
import { showBrowser } from './placement/showBrowser.ts'

const TAB_LISTED_MS = 400

/**
 * Opens a link from an agent, a file or a program on the host. In such a link, "localhost" means the host. In
 * a remote session, that isn't the user's device, so the link opens in the host's browser.
 */
export function openWrittenLink(href: string, openHere = openExternalWithToast): void {
  const url = parseUrl(href)
  if (url && runsBesideTheHost(url)) openBesideTheHost(href)
  else openHere(href)
}

/**
 * Opens a link that the user clicked inside a frame. Safari may block a new window after such a click, so the
 * user can be asked to click again.
 */
export const openLinkOfFrame = (href: string): void =>
  openWrittenLink(href, (url) => void openAwaitedUrl(url, 'openExternal').catch(showFailure))

const isLoopback = (hostname: string) => /^(?:localhost|127\.[\d.]+|0\.0\.0\.0|\[::1?\])$/.test(hostname)

const runsBesideTheHost = ({ hostname }: URL) =>
  isBrowserHost() && isLoopback(hostname) && !isLoopback(location.hostname)

function openBesideTheHost(href: string): void {
  const opened = callHost('browserCreateTab', { url: href, activate: true })
  const show = () =>
    isCompactLayout() ? usePanelStore.getState().openMobileUtilityPage('browser') : showBrowser('panel')
  // Opening the first page starts the host's browser, which takes seconds, so don't wait for the page. But
  // wait until its tab is probably in the list, because an empty browser opens another tab when it is shown.
  const isListed = new Promise((resolve) => setTimeout(resolve, TAB_LISTED_MS))
  Promise.race([opened, isListed]).then(show, () => undefined)
  opened.catch(showFailure)
}
