import { HostError } from '../http/hostError.ts'
import type { createDownloads } from './downloads.ts'
import { NoBrowserError, type PageBrowser, type PageTarget, startPageBrowser } from './pageBrowser.ts'

const LASTING_MS = 10_000

type Handlers = {
  onPopup(page: PageTarget): void
  /** When the whole browser ends, its pages close first, and are no less wanted for that. */
  onPageClosed(id: string, isStillRunning: () => boolean): void
  /** By itself, and all pages with it. One that ends at once would do so again. */
  onLost(hasLasted: boolean): void
}

/**
 * The one browser behind all pages, which starts when it is needed. The last one may still be ending then: what becomes of its
 * pages concerns nobody any more.
 */
export function createBrowserLife(
  dataDir: string,
  downloads: ReturnType<typeof createDownloads>,
  { onPopup, onPageClosed, onLost }: Handlers,
) {
  let running: Promise<PageBrowser> | undefined
  let closing: Promise<void> | undefined
  /** Cookies and storage of each thread's agent: the user's sign-ins are none of its business. */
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
    /** Nothing where none runs. */
    async closePage(id: string): Promise<void> {
      ;(await running)?.closePage(id)
    },
    /** With the user's cookies, or those of a thread's agent. */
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
    /** Its processes go, and nobody waits for them. */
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
