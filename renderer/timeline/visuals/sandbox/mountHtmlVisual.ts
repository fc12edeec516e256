/*
 * Shows an HTML visual in a sandbox frame and connects it to the host. The page is built with the
 * current theme and handed to a transport, whose messages report heights and ask for links to be
 * opened. The first height stops the timer for unavailable pages and allows theme changes to be
 * sent. Aborting the signal ends all of it.
 */
import { fitsBytes } from '../../../contracts/records/extensions/mcpAppResource.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { clamp } from '../../../frame/util/clamp.ts'
import {
  buildHtmlVisualDocument,
  MAX_VISUAL_HEIGHT,
  MIN_VISUAL_HEIGHT,
  type HtmlVisualTheme,
} from './htmlVisualDocument.ts'
import {
  FRAME_READY_TIMEOUT_MS,
  isUserActingIn,
  loadMcpAppSandboxFrame,
  McpAppFrameTransport,
  openableLink,
} from './McpAppFrameTransport.ts'

const LINK_INTERVAL_MS = 1000

type Options = {
  frame: HTMLIFrameElement
  endpoint: string
  html: string
  theme: HtmlVisualTheme
  signal: AbortSignal
  openLink: (url: string) => void
  /** Called when the page reports its height. The first call also means that the page runs. */
  onHeight: (height: number) => void
  onUnavailable: () => void
}

export function mountHtmlVisual({
  frame,
  endpoint,
  html,
  theme,
  signal,
  openLink,
  onHeight,
  onUnavailable,
}: Options) {
  const page = buildHtmlVisualDocument(html, theme)
  const fits = fitsBytes(page)
  const transport = new McpAppFrameTransport(frame, page)
  // A page that is too large is never loaded. A delay of 0 still reports it only after this
  // function has returned.
  const timer = setTimeout(onUnavailable, fits ? FRAME_READY_TIMEOUT_MS : 0)
  // The page already contains the first theme, so both start out equal. Until the page is ready,
  // only the wanted theme changes: going from light to dark and back sends nothing.
  let [sentTheme, wantedTheme] = [theme, theme]
  let isReady = false
  let openedAt = -Infinity

  function sendTheme(): void {
    if (!isReady || isSameData(sentTheme, wantedTheme)) return
    sentTheme = wantedTheme
    ignoreFailure(
      transport.send({ jsonrpc: '2.0', method: 'ui/notifications/host-context-changed', params: sentTheme }),
    )
  }

  transport.onmessage = ({ method, id, params }) => {
    const { height, url } = isRecord(params) ? params : {}
    const link = method === 'ui/open-link' && openableLink(url)
    if (method === 'ui/notifications/size-changed' && typeof height === 'number') {
      clearTimeout(timer)
      isReady = true
      sendTheme()
      // A height of 12.3 becomes 80, and 5000 becomes 2000.
      onHeight(clamp(Math.ceil(height), { min: MIN_VISUAL_HEIGHT, max: MAX_VISUAL_HEIGHT }))
    } else if (link && (typeof id === 'string' || typeof id === 'number')) {
      // Allows one link per interval: after one at 500 ms, another at 1400 ms is dropped. The page
      // gets the same empty result either way.
      if (isUserActingIn(frame) && performance.now() - openedAt >= LINK_INTERVAL_MS) {
        openedAt = performance.now()
        openLink(link)
      }
      ignoreFailure(transport.send({ jsonrpc: '2.0', id, result: {} }))
    }
  }
  signal.addEventListener('abort', () => {
    clearTimeout(timer)
    ignoreFailure(transport.close())
    frame.removeAttribute('src')
  })
  if (fits) {
    // Listening must begin before the frame loads, or the sandbox page's ready message could be
    // missed and the HTML would never be sent.
    ignoreFailure(transport.start())
    // The page can load libraries, but can't connect to any server.
    loadMcpAppSandboxFrame(frame, endpoint, { usesLibraries: true })
  }
  return {
    setTheme(next: HtmlVisualTheme): void {
      wantedTheme = next
      sendTheme()
    },
  }
}
