import { join } from 'node:path'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import type { WindowKind } from '../../renderer/contracts/shell/windows.ts'
import { launchEngine, type Engine, type EngineOptions } from '../../host/chromium/launchEngine.ts'
import { TAKES_EXTENSIONS } from '../../host/chromium/loadExtension.ts'
import type { LinkServer } from '../link/listenForLinks.ts'
import { serveLink, type Link } from '../link/serveLink.ts'
import { boundsWithinReach } from './boundsWithinReach.ts'
import { createGlobalShortcut, type GlobalShortcut } from './globalShortcut.ts'
import { guardWindow, type Target } from './guardWindow.ts'
import type { Bounds, SavedBounds } from './savedBounds.ts'
import { ShellWindow } from './shellWindow.ts'
import { newBlankAddress, watchTargets } from './watchTargets.ts'

export type Caller = { window: ShellWindow; link: Link }

export type WindowsOptions = {
  engine: Omit<EngineOptions, 'address'>
  /** The address of the client. */
  origin: string
  links: LinkServer
  bounds: SavedBounds
  preloadFor(window: { kind: WindowKind; secret: string; engineVersion: string }): string
  onCall(name: string, argument: unknown, caller: Caller): unknown
  onListen(name: string, window: ShellWindow): void
  /** Called when a window begins to load a new page, also after a reload. */
  onLoad(window: ShellWindow): void
  /** Called when a window closes, except when it closes together with the main window. */
  onClosed(window: ShellWindow): void
  /** Called when a page wanted to open this address in a new window. */
  onForeign(address: string): void
  /** Called when the quick composer's shortcut is used in any program. */
  onGlobalPress(): void
}

/** The windows of one run of the browser. All of them close with the main window. */
export type Windows = {
  main: ShellWindow
  all(kind?: WindowKind): ShellWindow[]
  find(kind: WindowKind, key?: string): ShellWindow | undefined
  /** Opens the window, or brings it to the front. `find` already returns the window while it is opening. */
  show(kind: WindowKind, key?: string): Promise<void>
  /** Resolves when the window has closed and was removed from the list. */
  gone(window: ShellWindow): Promise<void>
  /** Opens a window for a page that belongs to the browser itself, such as its developer tools. */
  showBrowserPage(address: string): Promise<BrowserPage>
  shortcut: GlobalShortcut
  /**
   * Resolves when the browser has ended. If it has crashed, the result contains the windows that were lost.
   * If the user has closed the main window, it is empty.
   */
  ended: Promise<ShellWindow[]>
  close(): Promise<void>
}

export type BrowserPage = { closed: Promise<void>; close(): void }

const PERMISSIONS = [
  'notifications',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'localFonts',
  'audioCapture',
  'videoCapture',
]
const LAST_WORDS_MS = 2000
/** The offset of a new window, which leaves the title of the one behind it visible. */
const STEP = 32
const BROWSER_PAGE_SIZE = { width: 1100, height: 760 }

/** Starts the browser that displays our windows. `main.opened()` resolves when the main window is open. */
export async function openWindows(options: WindowsOptions): Promise<Windows> {
  const { origin, links, bounds } = options
  const firstAddress = newBlankAddress(origin)
  const extraFlags = [TAKES_EXTENSIONS, ...(options.engine.extraFlags ?? [])]
  const engine = await launchEngine({ ...options.engine, extraFlags, address: firstAddress })
  const targets = watchTargets(engine, options.onForeign)
  const windows = new Map<ShellWindow, Promise<void>>()
  let placed: Promise<void> = Promise.resolve()
  let closing: Promise<void> | undefined
  // When the browser ends, read the list of windows before they remove themselves from it.
  const ended = engine.ended.then(() => (engine.hasCrashed() && !closing ? all() : []))

  function adopt(kind: WindowKind, key: string, found: Promise<string>): ShellWindow {
    const pass = links.admit((socket) =>
      window.useLink(
        serveLink(socket, {
          call: (name, argument, link) => options.onCall(name, argument, { window, link }),
          listen(name) {
            options.onListen(name, window)
            window.deliverHeld()
          },
        }),
      ),
    )
    const source = options.preloadFor({ kind, secret: pass.secret, engineVersion: engine.version })
    const target = found.then((targetId) => loadClient(engine, targetId, origin, source))
    const window = new ShellWindow(kind, key, target)
    ignoreFailure(
      target.then(({ id, on }) =>
        on(
          'Page.frameNavigated',
          ({ frame }: { frame: { id: string } }) => frame.id === id && options.onLoad(window),
        ),
      ),
    )
    // Place windows one after another, because each avoids the positions of earlier ones. If this fails, the
    // window is still shown.
    const others = all(kind)
    placed = placed.then(() => putInPlace(window, others)).catch(() => undefined)
    window.placed = placed
    const gone = Promise.race([target.then(({ id }) => targets.closed(id)), engine.ended])
      .catch(() => ignoreFailure(found.then((targetId) => engine.send('Target.closeTarget', { targetId }))))
      .then(() => {
        pass.revoke()
        windows.delete(window)
        if (kind === 'main') void close()
        else if (!closing) options.onClosed(window)
      })
    windows.set(window, gone)
    return window
  }

  /** Moves a window to the last position of its kind, but never exactly over another window of this kind. */
  async function putInPlace(window: ShellWindow, others: ShellWindow[]) {
    const place = await usualPlace(window.kind)
    const taken = (await Promise.allSettled(others.map((other) => other.bounds()))).flatMap((outcome) =>
      outcome.status === 'fulfilled' ? outcome.value : [],
    )
    const isTaken = (aside: number) =>
      taken.some(
        ({ left, top }) =>
          Math.abs(left - (place.left ?? 0) - aside) < STEP &&
          Math.abs(top - (place.top ?? 0) - aside) < STEP,
      )
    let aside = 0
    while (isTaken(aside)) aside += STEP
    await window.place(place, aside)
  }

  /**
   * Returns the saved position, or else the middle of the main window. The position is adjusted if its screen
   * is no longer connected.
   */
  async function usualPlace(kind: WindowKind): Promise<Bounds> {
    const saved = bounds.of(kind)
    if (kind === 'main' && saved.left === undefined) return saved
    const around = await main.bounds()
    const left = saved.left ?? around.left + Math.round((around.width - saved.width) / 2)
    const top = saved.top ?? around.top + Math.max(0, Math.round((around.height - saved.height) / 2))
    const place = { ...saved, left, top }
    const screen = await main.onlyScreen().catch(() => undefined)
    return { ...place, ...(screen && boundsWithinReach(place, screen)) }
  }

  async function show(kind: WindowKind, key = '') {
    const known = find(kind, key)
    if (known) return known.focus()
    await adopt(kind, key, popUp(bounds.of(kind))).opened()
  }

  async function popUp({ width, height }: { width: number; height: number }) {
    const address = newBlankAddress(origin)
    // Let a page open the window. The DevTools protocol could only create one with tabs and an address bar.
    const script = `void open('${address}', '_blank', 'popup,noopener,width=${width},height=${height}')`
    const [targetId] = await Promise.all([targets.expect(address), main.runWithUserActivation(script)])
    return targetId
  }

  async function showBrowserPage(url: string): Promise<BrowserPage> {
    const targetId = await popUp(BROWSER_PAGE_SIZE)
    const target = await attach(engine, targetId)
    await target.send('Page.enable')
    await blankPageShown(target, origin)
    await target.send('Page.navigate', { url })
    return {
      closed: Promise.race([targets.closed(targetId), engine.ended]),
      close: () => ignoreFailure(engine.send('Target.closeTarget', { targetId })),
    }
  }

  const shortcut = createGlobalShortcut(engine, {
    folder: join(options.engine.profileDir, '..', 'window-extension'),
    async openHidden(url) {
      const page = { url, hidden: true, background: true }
      return attach(engine, (await engine.send<{ targetId: string }>('Target.createTarget', page)).targetId)
    },
    onPress: options.onGlobalPress,
  })

  /** Closes the pages before the browser, so that they can still save their last changes. */
  function close() {
    return (closing ??= (async () => {
      for (const window of windows.keys()) ignoreFailure(window.close())
      const patience = new Promise((resolve) => setTimeout(resolve, LAST_WORDS_MS).unref())
      await Promise.race([Promise.all(windows.values()), patience])
      await engine.close()
    })())
  }

  const all = (kind?: WindowKind) => [...windows.keys()].filter((window) => !kind || window.kind === kind)
  const find = (kind: WindowKind, key = '') => all(kind).find((window) => window.key === key)
  const gone = async (window: ShellWindow) => windows.get(window)

  ignoreFailure(engine.send('Browser.grantPermissions', { origin, permissions: PERMISSIONS }))
  const main = adopt('main', '', targets.expect(firstAddress))
  return { main, all, find, show, gone, showBrowserPage, shortcut, close, ended }
}

async function attach(engine: Engine, id: string): Promise<Target> {
  const { sessionId } = await engine.send<{ sessionId: string }>('Target.attachToTarget', {
    targetId: id,
    flatten: true,
  })
  return {
    id,
    send: (method, params) => engine.send(method, params, sessionId),
    on: (event, listener) => engine.on(event, listener, sessionId),
  }
}

/**
 * Replaces a window's blank page with the client. The preload script runs before the client's first script.
 */
async function loadClient(engine: Engine, id: string, origin: string, source: string): Promise<Target> {
  const target = await attach(engine, id)
  await target.send('Page.enable')
  await blankPageShown(target, origin)
  await guardWindow(target, origin)
  await target.send('Page.addScriptToEvaluateOnNewDocument', { source })
  // Use `replace`, so that the blank page doesn't stay in the history, where "Back" would lead to it.
  await target.send('Runtime.evaluate', { expression: `location.replace('${origin}/')` })
  return target
}

/**
 * Waits until the window has loaded our blank page. Reads the address of the page's frame, because the window
 * itself reports the requested address even before the page has loaded.
 */
function blankPageShown(target: Target, origin: string): Promise<void> {
  type Shown = { frame: { url: string } }
  return new Promise((resolve, reject) => {
    const look = ({ frame }: Shown) => {
      if (frame.url.startsWith(origin)) resolve()
      else if (frame.url.startsWith('chrome-error:'))
        reject(new Error('The window could not reach the host.'))
    }
    target.on('Page.frameNavigated', look)
    target.send<{ frameTree: Shown }>('Page.getFrameTree').then(({ frameTree }) => look(frameTree), reject)
  })
}
