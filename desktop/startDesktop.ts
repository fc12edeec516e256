import { join } from 'node:path'
import type { RunningHost } from '../host/startHost.ts'
import { ignoreFailure } from '../renderer/contracts/helpers/ignoreFailure.ts'
import type { StoredKeybindings } from '../renderer/contracts/procedures/groups/desktop.ts'
import { engineFolder } from '../host/chromium/engineFolder.ts'
import { EngineError } from '../host/chromium/launchEngine.ts'
import { hostValues } from './hostValues.ts'
import { openForeign } from './link/openLink.ts'
import { listenForLinks } from './link/listenForLinks.ts'
import { callNativeFunction, NATIVE_EVENTS, nativeFunctions } from './link/nativeFunctions.ts'
import { preloadScript } from './preload/preloadValues.ts'
import type { Shell } from './shell.ts'
import { crashReceiver, createCrashDumps } from './system/crashDumps.ts'
import { createSystem } from './system/createSystem.ts'
import { keepAwake } from './system/keepAwake.ts'
import type { CommandRunner } from './system/runCommand.ts'
import { followLoginSettings } from './system/startAtLogin.ts'
import { createDeveloperTools } from './windows/developerTools.ts'
import { openWindows, type Windows, type WindowsOptions } from './windows/openWindows.ts'
import { createQuickComposer } from './windows/quickComposer.ts'
import { openSavedBounds } from './windows/savedBounds.ts'
import type { ShellWindow } from './windows/shellWindow.ts'
import { createSideChats } from './windows/sideChats.ts'
import { createThreadWindows } from './windows/threadWindows.ts'

export type DesktopOptions = Pick<Shell, 'host' | 'dataDir' | 'attachInfo' | 'relaunch'> & {
  /** The address of the client. Web storage belongs to it, so it should be the same at every start. */
  origin: string
  appVersion: string
  engine: { program: string; extraFlags?: readonly string[] }
  /** The code of the built preload script. */
  preload: string
  runner: CommandRunner
  /** Whether the shortcut of the quick composer should also work in other programs. */
  hasGlobalKeys?: boolean
  /** Called when the user has closed the main window, and the browser that shows the windows has quit. */
  onWindowsClosed(): void
  /** Called when the browser that shows the windows has crashed repeatedly, or can't be started again. */
  onWindowsLost(): void
}

export type Desktop = {
  /**
   * Opens the main window, or brings it to the front. Throws an `EngineError` if the browser doesn't start,
   * or the window doesn't open.
   */
  show(): Promise<void>
  /** Opens the main window minimized, unless there is one. */
  showMinimized(): Promise<void>
  hasWindow(): boolean
  /** Shows a thread, and opens the main window if needed. */
  showThread(threadId: string): Promise<void>
  toggleQuickComposer(): Promise<void>
  /** Closes the windows. The host keeps running. */
  close(): Promise<void>
}

/**
 * If the browser crashes again within this time, its windows aren't reopened: it would
 * probably continue to crash.
 */
const CRASH_PAUSE_MS = 60_000

/** Starts the desktop shell for a running host. It has no windows until one is requested. */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const { host, dataDir, origin, attachInfo } = options
  const links = await listenForLinks(origin)
  let current: Windows | undefined
  let opening: Promise<Windows> | undefined
  let isClosed = false
  let crashedAt = -Infinity

  // `current` is always set here, because nothing calls this before there are windows.
  const windows = () => current!
  const shell: Shell = {
    ...options,
    links,
    windows,
    system: createSystem(options.runner),
    bounds: openSavedBounds(join(dataDir, 'window-bounds.json')),
    threadWindows: createThreadWindows(windows),
    sideChats: createSideChats(windows, join(dataDir, 'side-chats.json')),
    quickComposer: createQuickComposer(windows, options.hasGlobalKeys ?? false),
    developerTools: createDeveloperTools(windows, links, host.context.browser),
  }

  const crashDumps = createCrashDumps(host.context, join(dataDir, 'crash-dumps'), crashReceiver(process.env))

  async function launch(): Promise<Windows> {
    ignoreFailure(crashDumps.send())
    const opened = await openWindows({
      ...windowHandlers(shell),
      engine: {
        ...options.engine,
        profileDir: join(engineFolder(options.engine.program, dataDir), 'window'),
        env: crashDumps.environment(),
      },
      origin,
      links,
      bounds: shell.bounds,
      preloadFor: ({ kind, secret, engineVersion }) =>
        preloadScript(options.preload, {
          origin,
          linkAddress: links.address,
          secret,
          values: hostValues({ windowKind: kind, engineVersion, appVersion: options.appVersion }),
          functions: Object.keys(nativeFunctions),
          events: NATIVE_EVENTS,
        }),
    })
    current = opened
    await opened.main.opened().catch(async (error: Error) => {
      await opened.close()
      throw new EngineError(error.message)
    })
    ignoreFailure(readKeybindings(host).then(shell.quickComposer.useBindings))
    void opened.ended.then(async (lost) => {
      ignoreFailure(crashDumps.send())
      opening = undefined
      const hasCrashed = lost.length > 0
      const isRepeated = Date.now() - crashedAt < CRASH_PAUSE_MS
      if (hasCrashed) crashedAt = Date.now()
      if (hasCrashed && !isRepeated && !isClosed && (await reopen(lost))) return
      shell.sideChats.allWindowsClosed()
      // Move the browser panel back to the main window. If the host keeps running, the next main window would
      // otherwise assume that the panel still has its own window.
      host.context.browser.setExtracted(false)
      if (isClosed) return
      if (hasCrashed) options.onWindowsLost()
      else options.onWindowsClosed()
    })
    return opened
  }

  /** Reopens windows after a crash, except that of the quick composer, which is created when it is needed. */
  async function reopen(lost: ShellWindow[]): Promise<boolean> {
    const back = await withWindows().catch(() => undefined)
    for (const window of back ? lost : []) {
      const { kind, key } = window
      const info = shell.threadWindows.infoOf(window)
      if (info) ignoreFailure(shell.threadWindows.open(info))
      else if (kind === 'sideChat' || kind === 'browser') ignoreFailure(back!.show(kind, key))
    }
    return back !== undefined
  }

  async function withWindows(): Promise<Windows> {
    // Wait until the previous browser has quit, because it still locks the profile.
    if (current && !current.find('main')) await current.ended
    return (opening ??= launch().catch((error: unknown) => {
      opening = undefined
      throw error
    }))
  }

  const stopKeepingAwake = keepAwake(host.context, shell.system)
  const stopRegistering = attachInfo ? () => undefined : followLoginSettings(host.context, options.runner)
  const stopNotices = host.context.signals.onWindowNotice(({ name, value }) => {
    for (const { link } of current?.all() ?? []) link?.send(name, value)
  })

  return {
    show: async () => (await withWindows()).main.focus(),
    async showMinimized() {
      if (!opening) await (await withWindows()).main.minimize()
    },
    hasWindow: () => current?.find('main') !== undefined,
    async showThread(threadId) {
      const { main } = await withWindows()
      main.deliver('onThreadOpenRequested', { threadId })
      await main.focus()
    },
    async toggleQuickComposer() {
      await withWindows()
      await shell.quickComposer.toggle()
    },
    async close() {
      isClosed = true
      stopNotices()
      stopKeepingAwake()
      stopRegistering()
      await (await opening?.catch(() => undefined))?.close()
      await links.close()
    },
  }
}

function windowHandlers(shell: Shell): Pick<WindowsOptions, Extract<keyof WindowsOptions, `on${string}`>> {
  const { sideChats, threadWindows, quickComposer } = shell
  return {
    onCall: (name, argument, caller) => callNativeFunction(name, argument, { ...caller, shell }),
    // Sends the current state when a page adds a listener, because the page may have missed earlier events.
    onListen(name, { link }) {
      if (name === 'onWindowPanelState') link?.send(name, sideChats.state())
      if (name === 'onThreadWindowsChanged') link?.send(name, { threadIds: threadWindows.ids() })
      if (name === 'quickComposerChords') quickComposer.tellChords()
    },
    onLoad({ kind }) {
      if (kind !== 'main') return
      quickComposer.setMainReady(false)
      quickComposer.suspendChords(false)
    },
    onClosed(window) {
      if (window.kind === 'thread') threadWindows.tellChange()
      if (window.kind === 'browser') shell.host.context.browser.setExtracted(false)
      sideChats.windowClosed(window)
    },
    onGlobalPress: () => ignoreFailure(quickComposer.toggle()),
    onForeign: (address) => ignoreFailure(openForeign(address, shell)),
  }
}

async function readKeybindings({ procedures }: RunningHost) {
  return ((await procedures.call('getKeybindings', {})) as StoredKeybindings).file
}
