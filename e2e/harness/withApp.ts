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
  type Setting,
  SLOWEST_START_MS,
} from './appWindow.ts'
import { openDesktop } from './openDesktop.ts'
import { type Host, type HostSetup, pairClient, runHost } from './runHost.ts'
import { holdBrowser, holdWholeBrowser } from './sharedBrowser.ts'
import { testBuild } from './testBuild.ts'
import { watchProblems } from './watchProblems.ts'

export type AppOptions = {
  /** A first start: no projects, no threads, no first-run screen passed. The repositories are on the disk. */
  fresh?: boolean
  /** A browser or phone that has come without a pairing link. */
  unpaired?: boolean
  /** Adds the threads that need a running agent: idle, working, asking for approval, asking a question. */
  live?: boolean
  settings?: Partial<SharedSettings>
  /** Web storage as the first window finds it. */
  storage?: Record<string, string>
  /** For the host and all that it starts. */
  env?: Record<string, string>
  /** Before the host starts: files, or stand-ins for programs in `place.bin`. */
  prepare?: (place: Place) => unknown
  /** Before the window opens: more threads, projects and changes. */
  seed?: (world: World) => unknown
  /**
   * Lets the browser keep the client for times without a connection. `page.route` then sees no requests. The client is
   * served from `client` in the world's folder, where a test may put another build.
   */
  offline?: boolean
  /** Looks at notifications, which only a browser with a user's screen can show. */
  notifies?: boolean
  /** Errors that this test provokes. */
  expectedErrors?: RegExp[]
  /** Loads the code of a screen once it is opened, and not that of all others ahead: a third less work for a window. */
  loadsLate?: boolean
  /** For who prefers no motion. Without a graphics card, drawing what moves is a fifth of a browser's work. */
  isStill?: boolean
  appearance?: Appearance
  viewport?: { width: number; height: number }
}

export type App = AppWindow & {
  world: World
  /** A new link, as the host prints it. */
  pairingLink(): Promise<string>
  /** Another browser or phone, paired with the same host. With a link it comes from elsewhere, and trusts that host. */
  openAnother(setting: Exclude<Setting, 'desktop'>, pairingLink?: string): Promise<AppWindow>
  /** On the desktop: the thread, side chat or quick composer window that `open` brings up. */
  nextWindow(open: () => Promise<unknown>): Promise<AppWindow>
  /** One more host with a home of its own: the same repositories, the project `bakery`, and no threads. */
  startOtherHost(): Promise<OtherHost>
  /** Those so far that nobody expected. Who takes them answers for them; `withApp` fails for those that are left. */
  takeProblems(expectedErrors?: RegExp[]): string[]
  /** Ends the host, waits for `meanwhile`, and starts it again at the same address. Not on the desktop. */
  restartHost(meanwhile?: () => unknown, signal?: NodeJS.Signals): Promise<void>
}

export type OtherHost = {
  address: string
  world: World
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
    acpRegistryUrl: '', // No test asks the real one.
    privacy: { productAnalytics: false, crashReports: false, nativeCrashDumps: false, consentDecided: true },
  },
}

/** There for hangs only. Who is at work on a test may want to hear sooner. */
const patienceMs = () => Number(process.env.QUORVANE_PATIENCE_MS) || 60_000

/**
 * Opens the real product on a world of its own, lets `walk` work with it, and ends all that was started. Fails if
 * `walk` does or a window had a problem, with a picture at `failurePicture` and all that the pages and the host said.
 */
export async function withApp<T>(
  setting: Setting,
  options: AppOptions & { failurePicture?: string },
  walk: (app: App) => Promise<T>,
): Promise<T> {
  const run: Run = { problems: [], hostLog: '', windows: [], endings: [] }
  const unexpected = () => unexpectedProblems(run, options.expectedErrors)
  try {
    const app = await openApp(setting, options, run)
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

/** A host that was started anew can't tell how the work of the former one ended. Only windows that ask hear of it. */
const FORGOTTEN_WORK = /status of 404.*\/api\/operations\//

const unexpectedProblems = ({ problems }: Run, expected: RegExp[] = []) =>
  [...new Set(problems)].filter((text) => ![FORGOTTEN_WORK, ...expected].some((known) => known.test(text)))

async function openApp(setting: Setting, options: AppOptions, run: Run): Promise<App> {
  const passed = options.fresh ? undefined : FIRST_RUN_PASSED
  const settings: Partial<SharedSettings> = { themeMode: 'system', ...passed?.settings, ...options.settings }
  // In a browser, the settings that are no host's business live in web storage alone.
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
    setting === 'desktop' ? await openDesktop({ ...setup, chromiumPath: await ensureBrowser() }) : undefined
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
    kind: Setting,
    { origin = host.address, page = context.pages()[0] }: { origin?: string; page?: Page | undefined } = {},
  ) {
    context.setDefaultTimeout(patienceMs())
    context.setDefaultNavigationTimeout(SLOWEST_START_MS)
    await watchProblems(context, (problem) => run.problems.push(problem))
    // Functions that tsx has compiled call this helper, also when they are sent into a page.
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
    // Every test's host would compress the whole client anew.
    const extraHTTPHeaders = { 'accept-encoding': 'identity' }
    const context = await browser.newContext({
      ...SCREENS[kind],
      locale: 'en-US',
      permissions,
      extraHTTPHeaders,
      ignoreHTTPSErrors: pairingLink !== undefined,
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
    const otherPlace = emptyPlace()
    run.endings.push(() => removePlace(otherPlace))
    // Hosts with copies of the same data would take themselves for one.
    await copyWorld(build, otherPlace, { fresh: true })
    const { dataDir, bin, env } = otherPlace
    const other = await runHost({ ...setup, dataDir, agentPath: bin, env: { ...env, ...options.env } })
    run.endings.push(() => other.close())
    const otherWorld = worldOn(otherPlace, await pairClient(other))
    await otherWorld.addProject(otherWorld.projects.bakery.path)
    return {
      address: other.address,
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
    : await openAnother(setting === 'desktop' ? 'browser' : setting)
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
 * The client also asks by itself, at any time. Where a test passes such a request on, the end of its page would break that, and
 * fail the whole run outside of any test.
 */
async function closeContext(context: BrowserContext) {
  const routed = [context, ...context.pages()]
  await Promise.allSettled(routed.map((one) => one.unrouteAll({ behavior: 'ignoreErrors' })))
  await context.close()
}

/** It goes by itself, but not before it has been in the way of a press or a picture. */
async function closePairingToast({ page }: AppWindow) {
  const toast = page.locator('[data-slot=toast]', { hasText: /^(Connected|Pairing with the host…)$/ })
  while ((await toast.count()) > 0) {
    await toast.evaluateAll((all) => all.forEach((one) => one.querySelector('button')?.click()))
    await page.waitForTimeout(50)
  }
}

/** Runs in the page. Only once, so that a reload shows what the product itself has kept or removed. */
function fillStorageOnce({ origin, storage }: { origin: string; storage: Record<string, string> }) {
  if (self.origin !== origin || localStorage.getItem('harness-filled')) return
  for (const [key, text] of Object.entries({ ...storage, 'harness-filled': 'true' }))
    localStorage.setItem(key, text)
}

/** Runs in the page. Preloading knows no way to be switched off, but waits for idle moments in its own way. */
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
