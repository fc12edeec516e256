import { HostError } from '../http/hostError.ts'
import type { createDownloads } from './downloads.ts'
import { NoBrowserError, type PageBrowser, type PageTarget, startPageBrowser } from './pageBrowser.ts'

const LASTING_MS = 10_000

type Handlers = {
  onPopup(page: PageTarget): void
  /**
   * Called when a page has closed, so that its tab can be removed. But if the whole browser quits, its pages
   * close first, and their tabs must be kept. `isStillRunning` returns false once the browser has quit.
   */
  onPageClosed(id: string, isStillRunning: () => boolean): void
  /**
   * Called when the browser has quit by itself, with all its pages. `hasLasted` is false if it quit soon
   * after its start, and would probably do so again.
   */
  onLost(hasLasted: boolean): void
}

/**
 * The single browser process that runs all pages, started on demand. If the previous one is still quitting,
 * the new one starts after its exit. Pages that close with the old one keep their tabs.
 */
export function createBrowserLife(
  dataDir: string,
  downloads: ReturnType<typeof createDownloads>,
  { onPopup, onPageClosed, onLost }: Handlers,
) {
  let running: Promise<PageBrowser> | undefined
  let closing: Promise<void> | undefined
  /**
   * A browser profile for each thread's agent, with its own cookies and storage, so that the agent can't use
   * the user's logins.
   */
  const profiles = new Map<string, Promise<string>>()

  function start(): Promise<PageBrowser> {
    if (running) return running
    const isOurs = () => running === own
    const startedAt = Date.now()
    profiles.clear()
    const own: Promise<PageBrowser> = (closing ?? Promise.resolve())
      .then(() =>
        startPageBrowser(dataDir, {
          onPopup,
          onPageClosed: (id) => onPageClosed(id, isOurs),
          onEnded() {
            if (!isOurs()) return
            running = undefined
            downloads.interrupt()
            onLost(Date.now() - startedAt >= LASTING_MS)
          },
        }),
      )
      .then(async (started) => {
        await downloads.serve(started)
        return started
      })
      .catch((error: unknown) => {
        if (isOurs()) running = undefined
        throw error instanceof NoBrowserError ? new HostError(501, 'no_browser', error.message) : error
      })
    running = own
    return own
  }

  return {
    start,
    /** No-op if no browser is running. */
    async closePage(id: string): Promise<void> {
      ;(await running)?.closePage(id)
    },
    /** Opens a page with the user's cookies, or with those of a thread's agent. */
    async newPage(threadId: string | undefined): Promise<PageTarget> {
      const started = await start()
      if (!threadId) return started.newPage()
      let profile = profiles.get(threadId)
      if (!profile) {
        profile = started.newProfile().then(async (id) => {
          await downloads.allow(started, id)
          return id
        })
        profiles.set(threadId, profile)
      }
      return started.newPage(await profile)
    },
    /** Stops the browser without waiting for its processes to exit. No-op while it downloads files. */
    stop(): void {
      if (!running || downloads.isRunning()) return
      const unused = running
      running = undefined
      closing = unused.then(
        (started) => started.close(),
        () => undefined,
      )
    },
    async end(): Promise<void> {
      const last = running
      running = undefined
      await Promise.all([closing, last?.then((started) => started.close())]).catch(() => undefined)
    },
  }
}
