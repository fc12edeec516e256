import { randomUUID } from 'node:crypto'
import { basename, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { appVersion, launchHost, offerToBrowser, openToNetwork } from '../host/hostProcess.ts'
import { StartError } from '../host/startError.ts'
import type { RunningHost } from '../host/startHost.ts'
import type { StandaloneAttachInfo } from '../renderer/contracts/records/hosts/attach.ts'
import { ignoreFailure } from '../renderer/contracts/helpers/ignoreFailure.ts'
import { PROTOCOL_VERSION } from '../renderer/contracts/wire/names.ts'
import { findEngine } from '../host/chromium/findEngine.ts'
import { EngineError } from '../host/chromium/launchEngine.ts'
import { SHELL_CAPABILITIES } from './hostValues.ts'
import {
  answerSecondStarts,
  askRunning,
  isDataFolderInUse,
  runsSinceBefore,
  startWhenFree,
  type Wish,
} from './secondStart.ts'
import { startDesktop, type Desktop, type DesktopOptions } from './startDesktop.ts'
import { commandRunner } from './system/runCommand.ts'
import { notifyWithoutWindow } from './tray/notifyWithoutWindow.ts'
import { showTrayIcon, type TrayIcon } from './tray/trayIcon.ts'

export type RunOptions = Pick<DesktopOptions, 'dataDir' | 'preload' | 'relaunch'> & {
  port: number
  /** Allows other devices to connect until the host stops. */
  opensToNetwork: boolean
  view: 'window' | 'quick' | 'browser' | 'none'
  /** Starts without showing a window, as when the computer has just started. */
  isMinimized: boolean
  /**
   * Called when this process should end: when the user quits, or when the last window has closed and the
   * process has no host that should keep running.
   */
  onDone(): void
}

const PANEL_TRIES = 20
/**
 * The command that the user has typed to start Quorvane: that of the installed package, or `npm start` in a
 * checkout.
 */
const START = basename(process.argv[1] ?? '').startsWith('quorvane') ? 'quorvane' : 'npm start'

export type Running = { pairingLink?: () => string; close(): Promise<void> }

/**
 * Starts Quorvane as requested. Returns undefined if a process that was already running has handled the
 * request.
 */
export function runQuorvane(options: RunOptions): Promise<Running | undefined> {
  // If neither a window nor the browser should open, a running host has nothing to do for this start. So fail
  // at once, instead of waiting until that host releases the data folder.
  return startWhenFree(
    () => run(options),
    () => options.view === 'none' && isDataFolderInUse(options.dataDir),
  )
}

async function run(options: RunOptions): Promise<Running | undefined> {
  const { dataDir, view } = options
  const opensNothing = view === 'browser' || options.isMinimized
  const reply = view === 'none' ? undefined : await askRunning(dataDir, opensNothing ? 'link' : view)
  const onlyOpensToNetwork = view === 'none' && options.opensToNetwork
  if (onlyOpensToNetwork && (await openRunningToNetwork(dataDir))) return undefined
  if (!reply) return runOwnHost(options)
  if (options.isMinimized) return undefined
  if (runsSinceBefore(fileURLToPath(import.meta.url), dataDir)) {
    console.log(
      `Quorvane still runs as it was before its update. Press Ctrl+C where it runs, then run ${START} again.`,
    )
  }
  if (options.opensToNetwork) await openRunningToNetwork(dataDir)
  if (reply.kind === 'shown') return undefined
  const attached =
    view !== 'browser' && (await runAttached(options, new URL(reply.pairingUrl).origin).catch(explain))
  if (attached !== false) return attached
  await offerToBrowser(async () => (await askForLink(dataDir, 'link')).pairingUrl, {
    openBrowser: true,
    dataDir,
  })
  return undefined
}

async function runOwnHost(options: RunOptions): Promise<Running> {
  const { dataDir, port, view, onDone, opensToNetwork } = options
  const host = await launchHost({ dataDir, port })
  console.log(`Quorvane runs at ${host.address}`)
  const pairingLink = opensToNetwork ? await openToNetwork(host) : host.pairingLink
  let tray: TrayIcon | undefined
  let stopNotifying: (() => void) | undefined
  const onWindowsClosed = () => {
    if (!host.context.settings.read().closeToTray) return onDone()
    console.log(
      tray?.isShown()
        ? 'The window is closed and your agents go on. Its icon beside the clock opens it again, and ends Quorvane.'
        : `The window is closed and your agents go on. Run ${START} again to open it; Ctrl+C ends Quorvane.`,
    )
  }
  const onWindowsLost = () =>
    console.log(
      `The window's browser has crashed, and your agents go on. Run ${START} again to open it; Ctrl+C ends Quorvane.`,
    )
  const wantsWindow = view === 'window' || view === 'quick'
  const showing = wantsWindow
    ? showDesktop({ ...options, host, origin: host.address, onWindowsClosed, onWindowsLost }).catch(explain)
    : undefined
  // Answer later starts of Quorvane even before the window is open. Otherwise, a second start in the meantime
  // would find the data folder locked, and get no answer.
  const close = await serve(dataDir, host, showing)
  const desktop = await showing
  if (!desktop) await offerToBrowser(host.pairingLink, { openBrowser: view !== 'none', dataDir })
  else {
    tray = await showTrayIcon({
      host: host.context,
      origin: host.address,
      open: () => ignoreFailure(desktop.show()),
      quit: onDone,
    }).catch(() => undefined)
    stopNotifying = await notifyWithoutWindow({
      host: host.context,
      hasWindow: desktop.hasWindow,
      open: (threadId) => ignoreFailure(desktop.showThread(threadId)),
    }).catch(() => undefined)
    if (options.isMinimized)
      ignoreFailure(waitForPanel(tray).then((hasIcon) => (hasIcon ? undefined : desktop.showMinimized())))
  }
  return {
    pairingLink,
    async close() {
      tray?.close()
      stopNotifying?.()
      await close()
    },
  }
}

/**
 * Waits until the desktop's panel shows the tray icon, and returns whether it does. After the start of the
 * computer, the panel may appear later than Quorvane.
 */
async function waitForPanel(tray: TrayIcon | undefined): Promise<boolean> {
  for (let tries = 0; tray && !tray.isShown() && tries < PANEL_TRIES; tries += 1) await wait(500)
  return tray?.isShown() ?? false
}

/**
 * Opens windows for a host that is already running in another process, without windows. They pair with it as
 * a remote host.
 *
 * A second host stores the pairing. It has its own data folder and no agents. Otherwise, the running host
 * would appear in its own list of paired hosts.
 */
async function runAttached(options: RunOptions, origin: string): Promise<Running | undefined> {
  const dataDir = join(options.dataDir, 'attached')
  if (await askRunning(dataDir, options.view === 'quick' ? 'quick' : 'window')) return undefined
  const host = await launchHost({ dataDir, port: 0, agentPath: '' })
  const desktop = await showDesktop({
    ...options,
    host,
    dataDir,
    origin,
    attachInfo: () => attachInfo(options.dataDir),
    onWindowsClosed: options.onDone,
    onWindowsLost: options.onDone,
  }).catch(async (error: unknown) => {
    await host.close()
    throw error
  })
  const close = await serve(dataDir, host, desktop)
  console.log(`The window is attached to the Quorvane that runs at ${origin}`)
  return { close }
}

/**
 * Lets other devices connect to the running host, without restarting it. Returns false if no host is running.
 * A host of an earlier version can't do this, so the user is then told to use its settings.
 */
async function openRunningToNetwork(dataDir: string): Promise<boolean> {
  const reply = await askRunning(dataDir, 'network')
  if (!reply) return false
  console.log(
    reply.kind === 'link' && reply.pairingUrl.startsWith('https:')
      ? `Other devices can pair with this link: ${reply.pairingUrl}`
      : 'Quorvane runs already. Let other devices in from its settings, under Remote access.',
  )
  return true
}

async function askForLink(dataRoot: string, wish: 'link' | 'attach') {
  const reply = await askRunning(dataRoot, wish)
  if (reply?.kind !== 'link') throw new StartError('The host of this window has ended.')
  return reply
}

async function attachInfo(dataRoot: string): Promise<StandaloneAttachInfo> {
  const { pairingUrl, ownerGeneration } = await askForLink(dataRoot, 'attach')
  return {
    profileNamespace: 'attached',
    dataRoot,
    endpoint: new URL(pairingUrl).origin,
    ownerGeneration,
    remoteProtocolVersion: PROTOCOL_VERSION,
    pairingUrl,
    capabilities: SHELL_CAPABILITIES,
  }
}

async function showDesktop(
  options: Omit<DesktopOptions, 'appVersion' | 'engine' | 'runner'> &
    Pick<RunOptions, 'view' | 'isMinimized'>,
): Promise<Desktop> {
  const program = findEngine()
  if (!program)
    throw new EngineError('No Chrome, Edge or Chromium was found. Install one, or name it in CHROMIUM_PATH.')
  const desktop = await startDesktop({
    ...options,
    appVersion: appVersion(),
    engine: { program },
    runner: commandRunner,
    hasGlobalKeys: true,
  })
  if (options.isMinimized) return desktop
  await grant(desktop, options.view).catch(async (error: Error) => {
    await desktop.close()
    throw new EngineError(error.message)
  })
  return desktop
}

/**
 * Answers the requests of later starts of Quorvane. Returns a function that stops answering, and then closes
 * the windows and the host.
 */
async function serve(
  dataDir: string,
  host: RunningHost,
  showing?: Desktop | Promise<Desktop | false>,
): Promise<() => Promise<void>> {
  const ownerGeneration = randomUUID()
  const stopAnswering = await answerSecondStarts(dataDir, async (wish, scopes) => {
    // A link for `network` grants all rights, so refuse it to callers that limit the rights of their link.
    if (wish === 'network' && !scopes)
      return { kind: 'link', pairingUrl: (await host.openToNetwork())(), ownerGeneration }
    const desktop = await showing
    if (!desktop || wish === 'link' || wish === 'attach') {
      const pairingUrl = host.pairingLink({ isWindow: wish === 'attach', ...(scopes && { scopes }) })
      return { kind: 'link', pairingUrl, ownerGeneration }
    }
    await grant(desktop, wish)
    return { kind: 'shown' }
  })
  return async () => {
    stopAnswering()
    // Close the windows first, because they send their last changes to the host.
    const desktop = await showing
    if (desktop) await desktop.close()
    await host.close()
  }
}

const grant = (desktop: Desktop, wish: Wish | RunOptions['view']) =>
  wish === 'quick' ? desktop.toggleQuickComposer() : desktop.show()

function explain(error: unknown): false {
  if (!(error instanceof EngineError)) throw error
  console.log(`There is no desktop window, so Quorvane opens in your browser. ${error.message}`)
  return false
}
