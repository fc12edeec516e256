import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hasGh } from '../host/testing/forge/startForge.ts'
import type { WindowKind } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { pressAtRandom } from './harness/pressAtRandom.ts'
import type { App, AppOptions } from './harness/withApp.ts'
import { openBrowser } from './steps/browser.ts'
import { installForgeWithWorkflows, openCiRuns } from './steps/ciRuns.ts'
import { openCrews, openPlugins, openSkills } from './steps/extensions.ts'
import { openMcpServers } from './steps/mcpServers.ts'
import { openProfile } from './steps/profile.ts'
import { openPullRequest } from './steps/pullRequests.ts'
import { openHosts } from './steps/remoteAccess.ts'
import { goToSetting } from './steps/settings.ts'
import { installStandInAdb } from './world/installStandInAdb.ts'
import type { Place } from './world/place.ts'

const SEED = Number(process.env.QUORVANE_SEED ?? 1)
const STEPS = Number(process.env.QUORVANE_STEPS ?? 120)

/** Screens that random presses seldom reach. */
const SCREENS: Record<string, (app: App) => Promise<unknown>> = {
  ...(hasGh && { 'a pull request': (app) => openPullRequest(app), 'CI runs': openCiRuns }),
  browser: showBrowser,
  async devices(app) {
    if (app.windowKind === 'phone') return
    // Devices are only shown beside a thread, so open one first.
    await app.openThread(app.world.threads.finished)
    await showBrowser(app)
    await app.press(app.page.getByRole('button', { name: 'Devices', exact: true }).last())
  },
  'MCP servers': openMcpServers,
  plugins: openPlugins,
  skills: openSkills,
  crews: openCrews,
  memory: (app) => goToSetting(app, 'Memories', 'memory.entries'),
  usage: (app) => goToSetting(app, 'Usage in the sidebar', 'usage.showInSidebar'),
  profile: openProfile,
  machines: openHosts,
}

const options: AppOptions = {
  live: true,
  async prepare(place) {
    forbidInstalls(place)
    installStandInAdb(place)
    if (hasGh) await installForgeWithWorkflows(place)
  },
  // The host may refuse senseless requests, and is stopped for a while.
  expectedErrors: [/Failed to load resource|WebSocket connection/],
}

journey(
  'survives random clicks and keys, with and without its host',
  { ...options, on: ['desktop', 'browser', 'phone'], alwaysEverywhere: true },
  (app) =>
    walkWith(app, async (user) => {
      const round = () => user.take(STEPS / 3)
      await app.openThread(app.world.threads.finished)
      await round()
      // On the desktop, the host can't be restarted without its windows, so leave it running.
      await (app.windowKind === 'desktop' ? round() : app.restartHost(round))
      await round()
    }),
)

// Runs only if QUORVANE_SEED is set, since it opens a dozen screens in each kind of window.
const FARTHER: WindowKind[] = process.env.QUORVANE_SEED ? ['desktop', 'browser', 'phone'] : []
journey(
  'survives random clicks and keys on less common screens',
  { ...options, on: FARTHER, alwaysEverywhere: true },
  (app) =>
    walkWith(app, async (user) => {
      const screens = Object.entries(SCREENS)
      for (const [name, open] of screens) {
        await goHome(app)
        user.taken.push(`— ${name}`)
        await open(app)
        await user.take(Math.ceil(STEPS / screens.length))
      }
    }),
)

async function walkWith(app: App, walk: (user: ReturnType<typeof pressAtRandom>) => Promise<void>) {
  app.page.on('filechooser', () => undefined)
  // Close all popups. Ignore errors, because a popup may have closed by itself.
  app.page.on('popup', (popup) => void popup.close().catch(() => undefined))
  const user = pressAtRandom(app, SEED)
  try {
    await walk(user)
  } catch (error) {
    throw new Error(`${String(error)}\nThe last steps: ${user.taken.slice(-15).join('; ')}`, { cause: error })
  } finally {
    if (process.env.QUORVANE_SEED) console.log(user.taken.join('; '))
  }
}

/** Opens the browser, unless it is still open from before the reload. */
async function showBrowser(app: App): Promise<void> {
  if (!(await app.page.getByRole('combobox', { name: 'Address' }).isVisible())) await openBrowser(app)
}

/** Returns to the lists of threads and projects, whatever was left open. */
async function goHome({ page, press, reload, windowKind }: App): Promise<void> {
  await reload()
  if (windowKind === 'phone') {
    // The screen that was open comes back a moment after the reload.
    const back = page.getByRole('button', { name: /^Back\b/ }).filter({ visible: true })
    const list = page.getByText('Explain the cart').filter({ visible: true })
    const isShown = () => back.or(list).first().waitFor()
    for (await isShown(); await back.count(); await isShown()) await press(back.first())
  }
  const expand = page.getByRole('button', { name: /^(Show|Expand) sidebar$/ })
  if (await expand.isVisible()) await press(expand)
}

/** Replaces the programs that would install software from the internet. */
function forbidInstalls({ bin, home }: Place): void {
  // Install commands run in a login shell, whose system profile may replace PATH.
  writeFileSync(join(home, '.profile'), `PATH='${bin}':$PATH\n`)
  for (const program of ['npm', 'curl'])
    writeFileSync(join(bin, program), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
}
