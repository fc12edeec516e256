/*
 * Tests how a browser is found, given a profile folder, and launched. The first tests pass the
 * platform, environment and home folder as arguments, so they give the same result on every
 * machine. The last two launch a real browser and are skipped where none is found. They drive it
 * through its debugging pipe, and watch from outside what it does: which connections reach a local
 * server, and which bytes reach the profile on disk.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { engineFolder } from './engineFolder.ts'
import { enginePlaces, findEngine } from './findEngine.ts'
import { engineFlags, removeStaleProfileLock, launchEngine } from './launchEngine.ts'
import { clearFolder } from '../testing/clearFolder.ts'

// The Linux `PATH` has an empty entry, `.` and `bin`, which give relative paths such as
// `bin/chromium` and must be dropped. On Windows, the unset variables count as empty folders, and
// their relative paths are dropped likewise.
it.each([
  ['linux', { PATH: ':.:bin:/usr/bin' }, '/usr/bin/chromium', /^\/(?:usr|snap)\/bin\//],
  [
    'darwin',
    { HOME: '/Users/ada' },
    '/Users/ada/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    /^(?:\/Users\/ada)?\/Applications\//,
  ],
  [
    'win32',
    { 'ProgramFiles(x86)': 'C:\\Programs' },
    'C:\\Programs\\Microsoft\\Edge\\Application\\msedge.exe',
    /^C:\\Programs\\/,
  ],
] as const)(
  'looks for browsers in the usual places of %s, never in the current folder',
  (platform, env, usual, allowed) => {
    const places = enginePlaces(platform, env)
    expect(places).toContain(usual)
    expect(places.filter((place) => !allowed.test(place))).toEqual([])
  },
)

// One check covers both folders that a Snap can't use: relative to the home, a hidden folder
// starts with `.local`, and one outside it with `../`. The visible `work` folder passes, so the
// data folder is kept.
it.each([
  ['/usr/bin/chromium', '/home/ada/.local/share/quorvane', /^\/home\/ada\/\.local\/share\/quorvane$/],
  ['/snap/bin/chromium', '/home/ada/work/quorvane', /^\/home\/ada\/work\/quorvane$/],
  [
    '/snap/bin/chromium',
    '/home/ada/.local/share/quorvane',
    /^\/home\/ada\/snap\/chromium\/common\/quorvane-\w+$/,
  ],
  ['/snap/bin/chromium', '/srv/quorvane', /^\/home\/ada\/snap\/chromium\/common\/quorvane-\w+$/],
])('chooses a profile folder that %s may use when the data is in %s', (program, dataDir, folder) => {
  expect(engineFolder(program, dataDir, '/home/ada')).toMatch(folder)
})

it('opens no debugging port, and disables the sandbox only for root', () => {
  // With an address the browser gets an app window instead of running headless.
  const options = { program: 'chromium', profileDir: '/data/window', address: 'http://127.0.0.1/' }
  const flags = (isRoot: boolean) => engineFlags(options, { platform: 'linux', isRoot }).join(' ')
  expect(flags(false)).toContain('--user-data-dir=/data/window')
  expect(flags(false)).not.toMatch(/debugging-port|no-sandbox/)
  expect(flags(true)).toContain('--no-sandbox')
})

it.skipIf(process.platform === 'win32').each([
  ['unlocks a profile if the computer had another name when it was locked', 'elsewhere-7', []],
  ['keeps the lock of a profile if the browser may still be exiting', `${hostname()}-7`, ['SingletonLock']],
])('%s', (_name, owner, left) => {
  const profileDir = mkdtempSync(join(tmpdir(), 'quorvane-profile-'))
  // The lock is a symbolic link whose target is just text, a computer's name and a number. Nothing
  // exists at that target, but the link can still be read.
  symlinkSync(owner, join(profileDir, 'SingletonLock'))
  removeStaleProfileLock(profileDir)
  expect(readdirSync(profileDir)).toEqual(left)
  clearFolder(profileDir)
})

it("reports an error when the browser's program does not exist", async () => {
  const profileDir = mkdtempSync(join(tmpdir(), 'quorvane-profile-'))
  onTestFinished(() => clearFolder(profileDir))
  // Spawning a missing program doesn't throw. The failure arrives as an event, which ends the wait
  // for an answer and supplies the reason in the message.
  const launched = launchEngine({ program: '/no/such/browser', profileDir })
  await expect(launched).rejects.toThrow('/no/such/browser could not be started')
})

it.skipIf(!findEngine())("makes the browser ignore a page's hints to connect to other sites", async () => {
  const profileDir = mkdtempSync(join(tmpdir(), 'quorvane-profile-'))
  const hinted = createServer((_request, response) => response.end())
  const later = vi.fn()
  const sockets: Socket[] = []
  // Port 0 lets the system pick a free port, so tests can run side by side.
  hinted.on('connection', (socket) => sockets.push(socket)).listen(0, '127.0.0.1')
  const portOf = (server: Server) => (server.address() as AddressInfo).port
  const shown = createServer(({ url }, response) => {
    // The page requests this a second after it has loaded, which tells the test that the hint had
    // time to take effect.
    if (url === '/later') later()
    response.setHeader('content-type', 'text/html')
    response.end(`<link rel="preconnect" href="http://127.0.0.1:${portOf(hinted)}">
      <script>setTimeout(() => fetch('/later'), 1000)</script>`)
  }).listen(0, '127.0.0.1')
  const engine = await launchEngine({ program: findEngine()!, profileDir })
  // The browser must have exited before its profile is deleted, because its processes write there
  // until the end.
  onTestFinished(async () => {
    await engine.close()
    for (const server of [hinted, shown]) server.close()
    clearFolder(profileDir)
  })
  await engine.send('Target.createTarget', { url: `http://127.0.0.1:${portOf(shown)}/` })
  // Without this wait, the check below would pass at once, before the browser had even read the
  // hint.
  await expect.poll(() => later.mock.calls).toHaveLength(1)
  // A browser that connects in advance sends nothing. Ignore connections with a request: hosts in other tests
  // check which ports of this machine serve pages.
  await expect.poll(() => sockets.filter(({ bytesRead }) => bytesRead === 0)).toHaveLength(0)
})

it.skipIf(!findEngine())(
  'has the browser write local storage to disk at once, so that a kill loses nothing',
  async () => {
    const profileDir = mkdtempSync(join(tmpdir(), 'quorvane-profile-'))
    const server = createServer((_request, response) => response.end()).listen(0, '127.0.0.1')
    const engine = await launchEngine({ program: findEngine()!, profileDir })
    onTestFinished(async () => {
      await engine.close()
      server.close()
      clearFolder(profileDir)
    })
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
    const { targetId } = await engine.send<{ targetId: string }>('Target.createTarget', { url })
    // A flattened session shares the browser's own pipe, so later commands name it by `sessionId`.
    const attached = { targetId, flatten: true }
    const { sessionId } = await engine.send<{ sessionId: string }>('Target.attachToTarget', attached)
    const folder = join(profileDir, 'Default', 'Local Storage', 'leveldb')
    // Searches the raw bytes of the database files, since the browser has them in use. The folder
    // may not exist until the first value is written.
    const isKept = (text: string) =>
      existsSync(folder) &&
      readdirSync(folder).some((name) => readFileSync(join(folder, name)).includes(text))
    // The browser writes the first value in local storage to disk at once, but later ones by default only once
    // a minute. So test with two values.
    for (const text of ['first words', 'second words']) {
      const store = { expression: `localStorage.setItem('draft', '${text}')` }
      // The page may still be loading, and storage is then out of reach. A script that throws
      // doesn't reject the call but returns `exceptionDetails`, so repeat until there are none.
      await expect
        .poll(() => engine.send('Runtime.evaluate', store, sessionId))
        .not.toHaveProperty('exceptionDetails')
      // The limit is well below a minute, so the second value can't pass by way of the browser's
      // default delay.
      await expect.poll(() => isKept(text), { timeout: 20_000 }).toBe(true)
    }
  },
)
