import type { WebSocket } from 'ws'
import type { EmbeddedBrowser } from '../../host/browser/embeddedBrowser.ts'
import type { LinkServer } from '../link/listenForLinks.ts'
import type { BrowserPage, Windows } from './openWindows.ts'

export type DeveloperTools = ReturnType<typeof createDeveloperTools>

/**
 * Opens the browser's own developer tools in a separate window. The inspected pages run in another browser,
 * which has no debugging port. So the messages between the tools and these pages go through that browser's
 * pipe.
 */
export function createDeveloperTools(windows: () => Windows, links: LinkServer, browser: EmbeddedBrowser) {
  const shown = new Map<string, Promise<BrowserPage>>()

  async function open(tabId: string): Promise<BrowserPage> {
    const pass = links.admit((socket) => void serve(socket, tabId), 'developer-tools')
    const stopWatching = browser.onChange(({ tabs }) => {
      if (!tabs.some((tab) => tab.tabId === tabId)) void opening.then((page) => page.close())
    })
    const close = () => {
      stopWatching()
      pass.revoke()
      shown.delete(tabId)
      browser.setInspected(tabId, false)
    }
    const address = `${links.address.replace('ws://', '')}/${pass.secret}`
    const opening = windows().showBrowserPage(`devtools://devtools/bundled/devtools_app.html?ws=${address}`)
    try {
      const page = await opening
      void page.closed.then(close)
      return page
    } catch (error) {
      close()
      throw error
    }
  }

  /**
   * Connects the developer tools to a page. Called again whenever the user reconnects them, as after a crash
   * of the page.
   */
  async function serve(socket: WebSocket, tabId: string) {
    const early: string[] = []
    let take: (message: string) => void = (message) => early.push(message)
    socket.on('message', (message) => take((message as Buffer).toString()))
    try {
      const page = await browser.inspect(tabId, {
        deliver: (message) => socket.send(message),
        onEnd: () => socket.close(),
      })
      take = page.take
      early.forEach(take)
      if (socket.readyState === socket.OPEN) socket.once('close', page.end)
      else page.end()
    } catch {
      socket.close()
    }
  }

  return {
    async toggle(tabId: string): Promise<void> {
      const known = shown.get(tabId)
      if (known) return (await known).close()
      const opening = open(tabId)
      shown.set(tabId, opening)
      browser.setInspected(tabId, true)
      await opening
    },
  }
}
