/*
 * Collects a shell's output, finds web links in it and opens them in the system browser. Output is
 * scanned after a pause, and the function returned to the caller ends the watch, with a last scan
 * if asked.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { openSystemBrowserUrl } from '../../runtime/values/links.ts'
import { watchRoutedTerminal } from '../../terminal/feed/watchRoutedTerminal.ts'
import { cleanTerminalText } from '../../state/conversation/projection/cleanTerminalText.ts'

const SCAN_AFTER_MS = 250
const KEPT_CHARACTERS = 8192
const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

/**
 * Opens the links that an agent prints, because it can't open a browser from inside WSL. Each link is opened
 * once.
 */
export function watchSignInUrls(shellId: string, hostKey: string | undefined): (flush: boolean) => void {
  // Links are remembered for the whole watch, because the kept text is scanned repeatedly and a
  // snapshot may repeat earlier output.
  const opened = new Set<string>()
  let text = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  function scan() {
    for (const url of findSignInUrls(text)) {
      if (!opened.has(url)) ignoreFailure(openSystemBrowserUrl(url))
      opened.add(url)
    }
  }
  function onOutput(chunk: string) {
    text = (text + cleanTerminalText(chunk.replace(/\r\n?/g, '\n'))).slice(-KEPT_CHARACTERS)
    clearTimeout(timer)
    // Each chunk restarts the timer, so a link that arrives in pieces isn't opened half printed.
    timer = setTimeout(scan, SCAN_AFTER_MS)
  }
  const stopWatching = watchRoutedTerminal(
    shellId,
    { onOutput, onSnapshot: ({ data }) => onOutput(data) },
    hostKey,
  )
  return (flush) => {
    stopWatching()
    clearTimeout(timer)
    // Finds links that were printed less than 250 ms before the end.
    if (flush) scan()
  }
}

export function findSignInUrls(text: string): string[] {
  // Joins a wrapped link only where the next line starts with one of these characters. A break
  // inside a word still ends the link.
  const links = text.replace(/\s+(?=[/?#&=])/g, '').match(/https?:\/\/[^\s"'<>`]+/gi) ?? []
  return links.flatMap((link) => {
    const url = parseUrl(link.replace(/[),.;:!?]+$/, ''))
    return url && !LOOPBACK.includes(url.hostname) && !isCutShort(url) ? normalizeDeviceCodeUrl(url) : []
  })
}

/**
 * An authorization link without its client or redirect address is probably still being printed. A
 * later scan sees it whole.
 */
function isCutShort({ pathname, searchParams: query }: URL): boolean {
  return (
    pathname.includes('/authorize') &&
    query.has('response_type') &&
    !(query.has('client_id') && query.has('redirect_uri'))
  )
}

/**
 * Removes text that is attached to the link, because some programs print their next line directly after it.
 */
function normalizeDeviceCodeUrl(url: URL): string {
  // For example, `ABCD-EFGHNext` becomes `ABCD-EFGH`.
  const code = /^[A-Z\d]{4}-[A-Z\d]{4}/.exec(url.searchParams.get('user_code') ?? '')?.[0]
  if (url.hostname === 'accounts.x.ai' && url.pathname === '/oauth2/device' && code)
    url.searchParams.set('user_code', code)
  // For example, `/codex/device12` becomes `/codex/device`.
  if (url.hostname === 'auth.openai.com') url.pathname = url.pathname.replace(/^(\/codex\/device)\d+$/, '$1')
  return url.href
}
