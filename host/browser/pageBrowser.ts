import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { engineFolder } from '../chromium/engineFolder.ts'
import { findEngine } from '../chromium/findEngine.ts'
import { launchEngine } from '../chromium/launchEngine.ts'
import { type Extension, loadExtension, TAKES_EXTENSIONS } from '../chromium/loadExtension.ts'
import type { PipeClient, Relay } from '../chromium/pipeClient.ts'
import { plainUserAgent } from '../chromium/plainUserAgent.ts'

/**
 * The connection to one page. Its id is also that of the page's top frame. A new page is paused until it is
 * told to run. Between two documents, a page refuses some commands, such as reloading. These are retried in
 * the next document.
 */
export type PageTarget = PipeClient & {
  id: string
  openerId?: string
  /** The browser profile whose cookies and storage the page uses. Undefined for the user's own. */
  profileId?: string
  /** Like `send`, but for input that isn't the user's and therefore permits no download. */
  sendUnasked: PipeClient['send']
}

export type PageBrowser = PipeClient & {
  newPage(profileId?: string): Promise<PageTarget>
  /** Creates a profile with its own cookies and storage, which last until the browser quits. */
  newProfile(): Promise<string>
  closePage(id: string): void
  /** Connects developer tools to a page. `end` disconnects them. */
  inspect(id: string, relay: Relay): Promise<{ take(message: string): void; end(): void }>
  /** Our own extension, started on demand. It sees the user's downloads, but not those of other profiles. */
  extension(): Promise<Extension>
  /** When the user last did something that may start a download. */
  pressedAt(): number | undefined
  close(): Promise<void>
}

type Handlers = {
  /**
   * Called when a page has opened a window, or the user has opened a link in a new tab. Only the former has
   * an `openerId`.
   */
  onPopup(page: PageTarget): void
  onPageClosed(id: string): void
  /** Called when the browser has ended, also after `close`. */
  onEnded(): void
}

export class NoBrowserError extends Error {
  override name = 'NoBrowserError'
}

type Attached = {
  sessionId: string
  waitingForDebugger: boolean
  targetInfo: { targetId: string; type: string; openerId?: string; browserContextId?: string }
}

/**
 * Starts the browser in which web pages run. It has no windows and a profile of its own, so that pages can't
 * reach the user's own browser or the storage of our windows.
 */
export async function startPageBrowser(dataDir: string, handlers: Handlers): Promise<PageBrowser> {
  const program = findEngine()
  if (!program) {
    throw new NoBrowserError('Web pages need Chrome, Edge or Chromium. Install one of them and try again.')
  }
  const userAgent = await plainUserAgent(program)
  const folder = join(engineFolder(program, dataDir), 'browser')
  const engine = await launchEngine({
    program,
    profileDir: join(folder, 'profile'),
    extraFlags: [
      '--no-startup-window',
      '--disable-search-engine-choice-screen',
      TAKES_EXTENSIONS,
      // The browser has no windows, so nobody would see the system's file picker. Without this API, pages
      // offer a download or an upload instead.
      '--disable-blink-features=FileSystemAccessLocal',
      ...(userAgent ? [`--user-agent=${userAgent}`] : []),
    ],
  })
  const pages = new Map<string, PageTarget>()
  const profiles = new Set<string>()
  const creating = new Set<Promise<{ targetId: string }>>()
  const inspected = new Set<string>()
  const inspecting = new Set<string>()
  let pressedAt: number | undefined
  let extension: Promise<Extension> | undefined
  /**
   * Whether the host has created the page. Waits for the commands that create pages, because the browser
   * reports a new page before it answers them.
   */
  async function isOurs({ id }: PageTarget) {
    const created = await Promise.allSettled(creating)
    return created.some((page) => page.status === 'fulfilled' && page.value.targetId === id)
  }

  async function attach(targetId: string): Promise<string> {
    inspected.add(targetId)
    const { sessionId } = await engine
      .send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })
      .finally(() => inspected.delete(targetId))
    return sessionId
  }

  engine.on('Target.attachedToTarget', ({ sessionId, waitingForDebugger, targetInfo }: Attached) => {
    const { targetId, type, openerId, browserContextId = '' } = targetInfo
    if (!waitingForDebugger && inspected.delete(targetId)) return void inspecting.add(sessionId)
    if (type !== 'page' || !waitingForDebugger) {
      ignoreFailure(engine.send('Runtime.runIfWaitingForDebugger', {}, sessionId))
      ignoreFailure(engine.send('Target.detachFromTarget', { sessionId }))
      return
    }
    const send: PipeClient['send'] = (method, params) =>
      sendPatiently(() => engine.send(method, params, sessionId))
    const page: PageTarget = {
      id: targetId,
      ...(openerId && { openerId }),
      ...(profiles.has(browserContextId) && { profileId: browserContextId }),
      send(method, params) {
        // In an agent's profile, the agent navigates, so this doesn't count as input of the user.
        const isAgents = page.profileId !== undefined && method === 'Page.navigate'
        if (isPress(method, params) && !isAgents) pressedAt = performance.now()
        return send(method, params)
      },
      sendUnasked: send,
      on: (event, listener) => engine.on(event, listener, sessionId),
    }
    pages.set(targetId, page)
    if (openerId) handlers.onPopup(page)
    else void isOurs(page).then((ours) => ours || handlers.onPopup(page))
  })
  type Detached = { sessionId: string; targetId?: string }
  engine.on('Target.detachedFromTarget', ({ sessionId, targetId }: Detached) => {
    if (inspecting.delete(sessionId)) return
    if (targetId && pages.delete(targetId)) handlers.onPageClosed(targetId)
  })
  void engine.ended.then(handlers.onEnded)
  await engine.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
  })

  return {
    ...engine,
    async newProfile() {
      const { browserContextId } = await engine.send<{ browserContextId: string }>(
        'Target.createBrowserContext',
      )
      profiles.add(browserContextId)
      return browserContextId
    },
    async newPage(browserContextId) {
      // Each page needs its own window: the browser draws only the page in front.
      const created = engine.send<{ targetId: string }>('Target.createTarget', {
        url: 'about:blank',
        newWindow: true,
        browserContextId,
      })
      creating.add(created)
      const { targetId } = await created.finally(() => creating.delete(created))
      const page = pages.get(targetId)
      if (!page) throw new Error('The page closed while it was opening.')
      return page
    },
    pressedAt: () => pressedAt,
    async inspect(targetId, relay) {
      const sessionId = await attach(targetId)
      return {
        take: engine.relay(sessionId, relay),
        end: () => ignoreFailure(engine.send('Target.detachFromTarget', { sessionId })),
      }
    },
    extension: () =>
      (extension ??= loadExtension(
        engine,
        { folder: join(folder, 'extension'), permissions: ['downloads'] },
        attach,
      ).catch((error: unknown) => {
        extension = undefined // Retry next time: the machine may only have been too busy.
        throw error
      })),
    closePage: (targetId) => ignoreFailure(engine.send('Target.closeTarget', { targetId })),
  }
}

/**
 * Whether a command to the browser is a click, a key press or a new address, after which a page may start a
 * download.
 */
const isPress = (method: string, params: object = {}) =>
  method === 'Page.navigate' ||
  ('type' in params && ['mousePressed', 'keyDown', 'rawKeyDown'].includes(String(params.type)))

const BETWEEN_DOCUMENTS = 'Not attached to an active page'
const PAUSE_MS = 50

/**
 * Sends a command, and retries it while the page is between two documents, which can last seconds on a busy
 * machine. Once the page has closed, the command fails with another error, which ends the retries.
 */
async function sendPatiently<Result>(send: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      return await send()
    } catch (error) {
      if (!(error as Error).message.includes(BETWEEN_DOCUMENTS)) throw error
      await wait(PAUSE_MS, undefined, { ref: false })
    }
  }
}
