import { cpSync } from 'node:fs'
import { join } from 'node:path'
import type { BrowserContext, BrowserContextOptions, Page } from 'playwright-core'
import { ensureBrowser } from '../../bin/browser.mjs'
import type { TestClient } from '../../host/testing/testClient.ts'
import type { SharedSettings } from '../../renderer/contracts/settings/sharedSettings.ts'
import { LONGEST_PRELOAD_WAIT_MS } from '../../renderer/shell/deferred/createPreloadQueue.ts'
import { copyWorld, writeHostSettings } from '../world/copyWorld.ts'
import { addLiveThreads } from '../world/threads.ts'
import { type World, worldOn } from '../world/world.ts'
import { emptyPlace, type Place, removePlace } from '../world/place.ts'
import {
  type Appearance,
  appWindow,
  obeyReload,
  type AppWindow,
  type WindowKind,
  SLOWEST_START_MS,
} from './appWindow.ts'
import { openDesktop } from './openDesktop.ts'
import { type Host, type HostSetup, pairClient, runHost } from './runHost.ts'
import { holdBrowser, holdWholeBrowser } from './sharedBrowser.ts'
import { testBuild } from './testBuild.ts'
import { watchProblems } from './watchProblems.ts'

export type AppOptions = {
  /**
   * Opens the product as on its first start: no projects, no threads, and all welcome screens. The
   * repositories exist on the disk.
   */
  fresh?: boolean
  /** Opens the browser or phone without a pairing link. */
  unpaired?: boolean
  /** Adds the threads that need a running agent: idle, working, asking for approval, asking a question. */
  live?: boolean
  settings?: Partial<SharedSettings>
  /** Entries of localStorage that exist before a window first loads. */
  storage?: Record<string, string>
  /** Environment variables for the host and everything that it starts. */
  env?: Record<string, string>
  /** Called before the host starts, to add files, or fake programs in `place.bin`. */
  prepare?: (place: Place) => unknown
  /**
   * Called before the window opens, to add threads, projects and changes. On the desktop, the window is
   * already open, and is reloaded afterwards.
   */
  seed?: (world: World) => unknown
  /**
   * Lets the browser store the client for use without a connection. `page.route` then doesn't see requests
   * for the client's files, because the service worker sends them. The host serves the client from the folder
   * `client` in the test data, where a test may put another build.
   */
  offline?: boolean
  /** Uses the complete browser, because the headless build has no notifications. */
  notifies?: boolean
  /** Errors that this test provokes on purpose. */
  expectedErrors?: RegExp[]
  /** Loads a screen's code only when it is opened, not ahead. Saves a third of a window's work. */
  loadsLate?: boolean
  /**
   * Emulates a user who prefers reduced motion. Without a graphics card, drawing
   * animations is a fifth of a browser's work.
   */
  isStill?: boolean
  appearance?: Appearance
  viewport?: { width: number; height: number }
}

export type App = AppWindow & {
  world: World
  /** Returns a new pairing link, in the form that the host prints. */
  pairingLink(): Promise<string>
  /**
   * Opens another browser or phone, paired with the same host. With `pairingLink` it connects to the address
   * in that link.
   */
  openAnother(windowKind: Exclude<WindowKind, 'desktop'>, pairingLink?: string): Promise<AppWindow>
  /** Returns the thread, side chat or quick composer window that `open` brings up. Only on the desktop. */
  nextWindow(open: () => Promise<unknown>): Promise<AppWindow>
  /**
   * Starts a host on another machine, called `attic`, with the same repositories, the project `bakery` and no
   * threads. Neither machine can open the other's files.
   */
  startOtherHost(): Promise<OtherHost>
  /**
   * Returns the unexpected errors that were reported so far, and clears them. `withApp` fails if any others
   * are left at the end.
   */
  takeProblems(expectedErrors?: RegExp[]): string[]
  /**
   * Stops the host, waits for `meanwhile`, and starts it again at the same address. Doesn't work on the
   * desktop.
   */
  restartHost(meanwhile?: () => unknown, signal?: NodeJS.Signals): Promise<void>
}

export type OtherHost = {
  world: World
  /** Returns a link to the host's address on the network, which has a self-signed certificate. */
  pairingLink(): Promise<string>
  end(): Promise<void>
}

export const WIDE = { width: 1280, height: 800 }

const SCREENS = {
  browser: { viewport: WIDE },
  tablet: { viewport: { width: 1180, height: 820 }, isMobile: true, hasTouch: true },
  phone: { viewport: { width: 390, height: 844 }, deviceScaleFactor: 2, isMobile: true, hasTouch: true },
} satisfies Record<string, BrowserContextOptions>

const FIRST_RUN_PASSED = {
  storage: { 'quorvane-welcome-seen-v16': 'true' },
  settings: {
    acpRegistryUrl: '', // Keeps tests away from the real registry.
    privacy: { productAnalytics: false, crashReports: false, nativeCrashDumps: false, consentDecided: true },
  },
}

/**
 * The timeout of each step, which only a hang should reach. Set QUORVANE_PATIENCE_MS
 * to fail sooner while writing a test.
 */
const stepTimeoutMs = () => Number(process.env.QUORVANE_PATIENCE_MS) || 60_000

/**
 * Opens the real product with its own test data, calls `walk` with it, and ends everything that was started.
 * Fails if `walk` fails or a window had a problem. The error then includes the errors of the pages and the
 * output of the host, and a picture is at `failurePicture`.
 */
export async function withApp<T>(
  windowKind: WindowKind,
  options: AppOptions & { failurePicture?: string },
  walk: (app: App) => Promise<T>,
): Promise<T> {
  const run: Run = { problems: [], hostLog: '', windows: [], endings: [] }
  const unexpected = () => unexpectedProblems(run, options.expectedErrors)
  try {
    const app = await openApp(windowKind, options, run)
    const result = await walk(app)
    if (!app.page.isClosed()) await app.settle({ code: false })
    if (unexpected().length > 0) throw new Error('The window had problems.')
    return result
  } catch (thrown) {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown))
    const picture = await pictureOfFailure(run, options.failurePicture)
    const notes = [
      ...unexpected(),
      run.hostLog && `The host said:\n${run.hostLog}`,
      picture && `See ${picture}`,
    ]
    throw Object.assign(error, { message: [error.message, ...notes].filter(Boolean).join('\n') })
  } finally {
    for (const end of run.endings.reverse()) await Promise.resolve(end()).catch(console.error)
  }
}

type Run = { problems: string[]; hostLog: string; windows: AppWindow[]; endings: (() => unknown)[] }

/** A restarted host answers 404 when a window asks how an operation of the previous process ended. */
const FORGOTTEN_WORK = /status of 404.*\/api\/operations\//
/** A window may load a thread before the host has stored it, or while it is being deleted. */
const OTHER_MOMENT = /status of 404.*\/api\/threads\/[^/]+\/history/
const HARMLESS = [FORGOTTEN_WORK, OTHER_MOMENT]

const unexpectedProblems = ({ problems }: Run, expected: RegExp[] = []) =>
  [...new Set(problems)].filter((text) => ![...HARMLESS, ...expected].some((known) => known.test(text)))

async function openApp(windowKind: WindowKind, options: AppOptions, run: Run): Promise<App> {
  const passed = options.fresh ? undefined : FIRST_RUN_PASSED
  const settings: Partial<SharedSettings> = { themeMode: 'system', ...passed?.settings, ...options.settings }
  // Put the settings into web storage, too, because browsers keep those settings there that the host doesn't
  // store.
  const storage = {
    'quorvane-shared-settings': JSON.stringify(settings),
    ...passed?.storage,
    ...options.storage,
  }

  const build = await testBuild()
  const place = emptyPlace()
  run.endings.push(() => removePlace(place))
  await copyWorld(build, place, { fresh: options.fresh })
  writeHostSettings(place, settings)
  await options.prepare?.(place)

  if (options.offline) cpSync(build.clientDir, join(place.folder, 'client'), { recursive: true })
  const setup: HostSetup = {
    ...build,
    ...(options.offline && { clientDir: join(place.folder, 'client') }),
    dataDir: place.dataDir,
    agentPath: place.bin,
    env: { ...place.env, ...options.env },
    log: (text) => (run.hostLog = (run.hostLog + text).slice(-4000)),
  }
  const desktop =
    windowKind === 'desktop'
      ? await openDesktop({ ...setup, chromiumPath: await ensureBrowser() })
      : undefined
  let host: Host = desktop ?? (await runHost(setup))
  run.endings.push(() => host.close())
  const client: TestClient = await pairClient(host)
  const world = worldOn(place, client)
  if (options.live) await addLiveThreads(world)
  await options.seed?.(world)

  const media = {
    colorScheme: options.appearance ?? 'dark',
    reducedMotion: options.isStill ? 'reduce' : 'no-preference',
  } as const
  async function adopt(
    context: BrowserContext,
    kind: WindowKind,
    { origin = host.address, page = context.pages()[0] }: { origin?: string; page?: Page | undefined } = {},
  ) {
    context.setDefaultTimeout(stepTimeoutMs())
    context.setDefaultNavigationTimeout(SLOWEST_START_MS)
    await watchProblems(context, (problem) => run.problems.push(problem))
    // tsx adds calls to this helper to the functions that it compiles, even to those that run in a page.
    await context.addInitScript('globalThis.__name = (value) => value')
    await context.addInitScript(fillStorageOnce, { origin, storage })
    if (kind === 'desktop') await context.addInitScript(obeyReload)
    if (options.loadsLate) await context.addInitScript(loadLate, LONGEST_PRELOAD_WAIT_MS)
    const window = appWindow(page ?? (await context.newPage()), kind)
    run.windows.push(window)
    await window.page.emulateMedia(media)
    if (options.viewport && kind !== 'phone') await window.page.setViewportSize(options.viewport)
    return window
  }

  async function openAnother(kind: keyof typeof SCREENS, pairingLink?: string) {
    const { browser, release } = await (options.notifies ? holdWholeBrowser() : holdBrowser())
    run.endings.push(release)
    const permissions = ['clipboard-read', 'clipboard-write']
    // Request uncompressed files. Otherwise, the host of each test would compress the whole client again.
    const extraHTTPHeaders = { 'accept-encoding': 'identity' }
    const context = await browser.newContext({
      ...SCREENS[kind],
      locale: 'en-US',
      permissions,
      extraHTTPHeaders,
      // Users accept a host's own certificate in their browser, before or while they pair with it.
      ignoreHTTPSErrors: true,
      serviceWorkers: options.offline ? 'allow' : 'block',
    })
    run.endings.push(() => closeContext(context))
    const link = pairingLink ?? (options.unpaired ? host.address : await host.pairingLink())
    const window = await adopt(context, kind, { origin: new URL(link).origin })
    await window.page.goto(link)
    await window.page.waitForFunction(
      () => !location.hash || document.querySelector('[data-renderer-crash-screen]'),
      undefined,
      { timeout: SLOWEST_START_MS },
    )
    await window.ready()
    if (!options.unpaired) await closePairingToast(window)
    return window
  }

  async function startOtherHost(): Promise<OtherHost> {
    const otherPlace = emptyPlace({ hostname: 'attic' })
    run.endings.push(() => removePlace(otherPlace))
    // Start from fresh data. With a copy of the first host's data, both hosts would have the same id, and
    // windows would refuse to move threads between them.
    await copyWorld(build, otherPlace, { fresh: true })
    const { dataDir, bin, env } = otherPlace
    const other = await runHost({
      ...setup,
      dataDir,
      agentPath: bin,
      env: { ...env, ...options.env },
      isOnNetwork: true,
    })
    run.endings.push(() => other.close())
    const otherWorld = worldOn(otherPlace, await pairClient(other))
    await otherWorld.addProject(otherWorld.projects.bakery.path)
    return {
      world: otherWorld,
      pairingLink: async () => other.pairingLink(),
      end: () => other.close(),
    }
  }

  async function nextWindow(open: () => Promise<unknown>) {
    if (!desktop) throw new Error('Only the desktop has further windows.')
    const further = appWindow(await desktop.nextWindow(open), 'desktop')
    run.windows.push(further)
    await further.page.emulateMedia(media)
    await further.ready()
    return further
  }

  async function restartHost(meanwhile?: () => unknown, signal?: NodeJS.Signals) {
    if (desktop) throw new Error("The desktop's host never restarts alone.")
    await host.close(signal)
    await meanwhile?.()
    host = await runHost(setup, Number(new URL(host.address).port))
  }

  const window = desktop
    ? await adopt(desktop.context, 'desktop', { page: desktop.page })
    : await openAnother(windowKind === 'desktop' ? 'browser' : windowKind)
  if (desktop) await window.reload()
  return {
    ...window,
    world,
    pairingLink: async () => host.pairingLink(),
    openAnother,
    nextWindow,
    startOtherHost,
    restartHost,
    takeProblems(expectedErrors = options.expectedErrors) {
      const taken = unexpectedProblems(run, expectedErrors)
      run.problems.length = 0
      return taken
    },
  }
}

/**
 * Closes the context after removing its routes. The client sends requests at any time, and if the page closed
 * while a test's route forwards one, that route would throw outside of any test and fail the whole run.
 */
async function closeContext(context: BrowserContext) {
  const routed = [context, ...context.pages()]
  await Promise.allSettled(routed.map((one) => one.unrouteAll({ behavior: 'ignoreErrors' })))
  await context.close()
}

/** Closes the toast about the pairing, which would otherwise cover buttons and appear in pictures. */
async function closePairingToast({ page }: AppWindow) {
  const toast = page.locator('[data-slot=toast]', { hasText: /^(Connected|Pairing with the host…)$/ })
  while ((await toast.count()) > 0) {
    await toast.evaluateAll((all) => all.forEach((one) => one.querySelector('button')?.click()))
    await page.waitForTimeout(50)
  }
}

/** Runs in the page. Fills the storage only once: a reload must keep the product's own changes. */
function fillStorageOnce({ origin, storage }: { origin: string; storage: Record<string, string> }) {
  if (self.origin !== origin || localStorage.getItem('harness-filled')) return
  for (const [key, text] of Object.entries({ ...storage, 'harness-filled': 'true' }))
    localStorage.setItem(key, text)
}

/**
 * Runs in the page. Keeps the client from preloading the code of other screens, by ignoring idle callbacks
 * with the timeout that only the preloader uses.
 */
function loadLate(preloadWaitMs: number) {
  const whenIdle = self.requestIdleCallback
  self.requestIdleCallback = (work, options) =>
    options?.timeout === preloadWaitMs ? 0 : whenIdle(work, options)
}

async function pictureOfFailure({ windows }: Run, path: string | undefined): Promise<string | undefined> {
  const page = windows.findLast((window) => !window.page.isClosed())?.page
  return page && path
    ? page.screenshot({ path, timeout: 10_000 }).then(
        () => path,
        () => undefined,
      )
    : undefined
}
