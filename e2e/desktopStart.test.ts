/*
 * Starts the installed program with various arguments and settings, and checks its windows,
 * output, exit codes and remaining processes. Each test calls `installed` for a data folder of its
 * own, starts the program there, and connects to the window through a port file. That file is used
 * up by connecting, so `nextMainWindow` works once for each browser start.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { connectToDesktop, nextWindow } from '../desktop/testing/connectToDesktop.ts'
import { procedureInvocation } from '../renderer/contracts/procedures/catalogue.ts'
import type { ShellHost } from '../renderer/contracts/shell/shellHost.ts'
import { appWindow } from './harness/appWindow.ts'
import { installQuorvane } from './harness/installQuorvane.ts'
import { pairClient } from './harness/runHost.ts'
import { testBuild } from './harness/testBuild.ts'
import { copyWorld, writeHostSettings } from './world/copyWorld.ts'
import { emptyPlace, removePlace } from './world/place.ts'
import { worldOn } from './world/world.ts'

/**
 * Exists only in the page, so use it only in functions that are passed to `evaluate`.
 */
declare const quorvaneHost: ShellHost

async function installed(settings: object = {}) {
  const place = emptyPlace()
  // Vitest runs these callbacks in reverse order, so the programs started later are stopped before
  // their folder is removed.
  onTestFinished(() => removePlace(place))
  await copyWorld(await testBuild(), place, {})
  writeHostSettings(place, { privacy: { consentDecided: true }, ...settings })
  const run = await installQuorvane(place)
  // Wraps `run` so that each started program is stopped at the end, even if the test fails
  // halfway.
  const start: typeof run = (...args) => {
    const program = run(...args)
    onTestFinished(program.stop)
    return program
  }
  return {
    place,
    start,
    /**
     * Lists the processes of Quorvane and its browser that still run. All have the data folder's path in
     * their arguments.
     */
    leftRunning: () =>
      execFileSync('ps', ['-Aww', '-o', 'args='], { encoding: 'utf8' })
        .split('\n')
        .filter((line) => line.includes(place.dataDir)),
    // Returns false until the file exists, so callers have to poll.
    opened: () =>
      existsSync(join(place.folder, 'opened')) && readFileSync(join(place.folder, 'opened'), 'utf8'),
    async nextMainWindow(dataDir = place.dataDir) {
      const portFile = join(dataDir, 'window', 'DevToolsActivePort')
      // Chromium writes the port on the first line and a path on the second, so a line break shows
      // that the port is complete. While the file is missing, reading it throws, and the poll
      // tries again.
      await expect.poll(() => readFileSync(portFile, 'utf8')).toContain('\n')
      const connected = await connectToDesktop(dataDir)
      // Remove the file, or the next call would read the port of a browser that may be gone by
      // then.
      rmSync(portFile)
      return connected
    },
  }
}

it('keeps running without a window, reopens it on a second start, and leaves no process when killed', async () => {
  const { start, nextMainWindow, leftRunning } = await installed()
  const first = start()
  const { page } = await nextMainWindow()
  await page.close()
  await expect.poll(first.output).toContain('your agents go on')
  // Only the host itself may remain. The processes of the browser must end with the window.
  await expect.poll(leftRunning).toHaveLength(1)

  // A second start hands over to the running program and exits, while the first one opens the
  // window.
  expect(await start().exited).toBe(0)
  const { context } = await nextMainWindow()
  expect(await start().exited).toBe(0)
  // With a window already open, another start must not add a second one.
  expect(context.pages()).toHaveLength(1)
  const quick = await nextWindow(context, () => start(['--quick']).exited)
  expect(await quick.evaluate(() => quorvaneHost.windowKind)).toBe('quickComposer')

  // A program can't react to SIGKILL, so it has no chance to close its browser. The browser's
  // processes must still disappear.
  first.child.kill('SIGKILL')
  await expect.poll(leftRunning).toEqual([])
  // What the killed program left in the data folder must not prevent a new start.
  const next = start()
  await nextMainWindow()
  await next.stop()
  expect(await next.exited).toBe(0)
  await expect.poll(leftRunning).toEqual([])
})

it.skipIf(process.platform === 'win32')(
  'can start with the computer, and then keeps its window minimized',
  async () => {
    const { place, start, nextMainWindow } = await installed()
    // Save a position for the window. Restoring it takes a while, and must not bring the window to the front.
    const main = { left: 40, top: 40, width: 1000, height: 700 }
    writeFileSync(join(place.dataDir, 'window-bounds.json'), JSON.stringify({ main }))
    const first = start(['--minimized', '--autostart'])
    const { page } = await nextMainWindow()
    const session = await page.context().newCDPSession(page)
    // Ask the browser for the state, through its debugging protocol.
    const state = async () => (await session.send('Browser.getWindowForTarget')).bounds.windowState
    await expect.poll(state).toBe('minimized')
    // The system may start Quorvane at login although it is already running.
    expect(await start(['--minimized']).exited).toBe(0)
    // Check at once instead of polling, because the state must not have changed.
    expect(await state()).toBe('minimized')
    expect(await start().exited).toBe(0)
    // A start without `--minimized` comes from the user, so it must bring the window back.
    await expect.poll(state).toBe('normal')

    const file = join(
      place.home,
      process.platform === 'darwin'
        ? 'Library/LaunchAgents/quorvane.plist'
        : '.config/autostart/quorvane.desktop',
    )
    // The entry must name this data folder, or the start at login would use another one.
    expect(readFileSync(file, 'utf8')).toContain(place.dataDir)
    await first.stop()
    start(['--no-autostart', '--minimized'])
    await expect.poll(() => existsSync(file)).toBe(false)
  },
)

it('restarts on request, and quits with its window if the settings say so', async () => {
  const { start, nextMainWindow, leftRunning } = await installed({ closeToTray: false })
  const program = start()
  const { page } = await nextMainWindow()
  // `void` lets the call return without waiting for an answer, which may not come because the
  // restart closes the page.
  await page.evaluate(
    (call) => void quorvaneHost.invokeProcedure(call),
    procedureInvocation('relaunchApp', []),
  )
  // The first connection removed the port file, so this one waits for the restarted window.
  await (await nextMainWindow()).page.close()
  expect(await program.exited).toBe(0)
  await expect.poll(leftRunning).toEqual([])
})

it.each([
  [
    'no browser is installed',
    [],
    { CHROMIUM_PATH: '', PATH: 'bin' },
    'No Chrome, Edge or Chromium was found',
  ],
  ['the browser does not respond', [], { CHROMIUM_PATH: '/bin/sh' }, '/bin/sh did not answer'],
  ['the user asks for that', ['--browser'], {}, 'Quorvane runs at'],
])('opens the client in the browser when %s', async (_name, args, env: NodeJS.ProcessEnv, reason) => {
  const { place, start, opened, leftRunning } = await installed()
  // Skip this on macOS, where browsers are found without PATH.
  if (env.PATH && process.platform === 'darwin') return
  // The "bin" in the table only marks that PATH must be replaced. The real folder is known only
  // after the installation.
  const program = start(args, { ...env, ...(env.PATH && { PATH: place.bin }) })
  await expect.poll(opened).toContain('open.html')
  await expect.poll(program.output).toContain('Open this link')
  await expect.poll(program.output).toContain(reason)
  // Only the host may remain, without a browser that failed to start.
  await expect.poll(leftRunning).toHaveLength(1)
})

it('opens a window for a host that is already running, and keeps that host running afterwards', async () => {
  const { place, start, nextMainWindow } = await installed()
  const host = start(['--no-open'])
  // The pairing link contains a "#", so wait for one before searching the output for the link.
  await expect.poll(host.output).toContain('#')
  const [link = ''] = /http:\S+#\S+/.exec(host.output()) ?? []
  const world = worldOn(
    place,
    await pairClient({ address: new URL(link).origin, pairingLink: () => link, close: host.stop }),
  )

  const linkForOthers = /Other devices can pair with this link: https:\S+#token=/
  // With `--no-open`, a second start only prints the link and exits. Without it, as below, the
  // program stays for as long as its window is open.
  const asking = start(['--no-open', '--lan'])
  expect(await asking.exited).toBe(0)
  expect(asking.output()).toMatch(linkForOthers)
  const attached = start(['--lan'])
  await expect.poll(attached.output).toMatch(linkForOthers)
  // The attached window has a data folder of its own, inside that of the host.
  const { page } = await nextMainWindow(join(place.dataDir, 'attached'))
  await page.addInitScript(() => {
    localStorage.setItem('quorvane-welcome-seen-v16', 'true')
    localStorage.setItem('quorvane-shared-settings', '{"themeMode":"light"}')
  })
  const window = appWindow(page, 'desktop')
  // The script above runs only when a page loads, so reload to apply it.
  await window.reload()
  await window.openThread(await world.addThread({ title: 'Made elsewhere', prompt: 'Hello from elsewhere' }))
  await page.getByText('Hello from elsewhere').first().waitFor()
  await window.send('tour')
  await page.getByText('That was the tour.').first().waitFor()
  expect(await page.getByText(world.threads.starred.title).count()).toBe(1)
  expect(await page.locator('html').getAttribute('data-theme')).toBe('light')

  await page.close()
  expect(await attached.exited).toBe(0)
  // An exit code of null means that the process still runs.
  expect(host.child.exitCode).toBeNull()
})
