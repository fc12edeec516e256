/*
 * Tests the host object from inside a running desktop window, and the limits on which pages get it
 * and what they can load. One desktop serves all tests, and they use the same page in order. So
 * tests that add iframes reload the page at the end, and a browser function that a test replaces
 * can stay replaced for the next ones. Functions given to `evaluate` run in the page: they can use
 * its globals and the arguments passed along, but no variables of the test around them.
 */
import type { BrowserState } from '../../renderer/contracts/records/hosts/browser.ts'
import { writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest'
import {
  procedureInvocation,
  type ProcedureArgs,
  type ProcedureName,
} from '../../renderer/contracts/procedures/catalogue.ts'
import type { ShellHost } from '../../renderer/contracts/shell/shellHost.ts'
import { heard, listen, startTestDesktop, type TestDesktop } from '../testing/startTestDesktop.ts'

/**
 * Only a type for the compiler. The name is looked up in the page when a function given to
 * `evaluate` runs there.
 */
declare const shell: ShellHost

let test: TestDesktop
beforeAll(async () => void (test = await startTestDesktop()))
afterAll(() => test.stop())

const invoke = <Name extends ProcedureName>(name: Name, ...args: ProcedureArgs<Name>) =>
  test.page.evaluate((call) => shell.invokeProcedure(call), procedureInvocation(name, args))

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
)

async function fileWith(name: string, content: string | Buffer) {
  await writeFile(join(test.folder, name), content)
  return join(test.folder, name)
}

/**
 * Port 0 lets the system pick a free port. Another port means another origin, which is all that
 * makes this site foreign.
 */
async function foreignSite() {
  const server = createServer((_, response) => response.setHeader('content-type', 'text/html').end('Foreign'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

it('the host object exists before the first script runs, also after a reload', async () => {
  expect(await test.page.evaluate(() => [shell.windowKind, localStorage.ranWithoutShell])).toEqual([
    'main',
    undefined,
  ])
  // Wait for the event before asking for the reload, or it could be missed. `void` keeps
  // `evaluate` from waiting for an answer that the reloading page might never get.
  await Promise.all([test.page.waitForEvent('load'), test.page.evaluate(() => void shell.reloadRenderer())])
  expect(await test.page.evaluate(() => shell.getStandaloneAttachInfo())).toBeNull()
})

it('the host object does not exist in iframes', async () => {
  // In this order: our own origin, our address with an opaque origin because of the sandbox, a
  // document without an address of its own, and another site.
  const frames = [
    { src: '/' },
    { src: '/', sandbox: 'allow-scripts' },
    { srcdoc: 'Own' },
    { src: await foreignSite() },
  ]
  await test.page.evaluate(async (all) => {
    for (const attributes of all) {
      const frame = document.createElement('iframe')
      Object.assign(frame, attributes)
      await new Promise((resolve) => (document.body.appendChild(frame).onload = resolve))
    }
  }, frames)
  const found = test.page
    .mainFrame()
    .childFrames()
    .map((frame) => frame.evaluate(() => 'quorvaneHost' in window))
  expect(await Promise.all(found)).toEqual([false, false, false, false])
  // Removes the iframes, so that later tests start with a page that has none.
  await test.page.reload()
})

it.each([
  ['another site', foreignSite],
  ['another path of the same site', async () => `${test.host.address}/app-icon.svg`],
])('the window does not navigate to %s', async (_name, where) => {
  const address = await where()
  // The mark `lives` is set on the current document's window just before it tries to leave. A new
  // document wouldn't have it, so finding it below proves that the page was never replaced, even
  // by a reload of the same address.
  await Promise.all([
    test.page.waitForEvent('requestfailed', (request) => request.url() === address),
    test.page.evaluate((href) => Object.assign(window, { lives: true }).location.assign(href), address),
  ])
  expect(await test.page.evaluate(() => [location.href, 'lives' in window])).toEqual([
    `${test.host.address}/`,
    true,
  ])
})

it('other pages of our origin get no host object, and the window returns to the client', async () => {
  // This script stays registered for later documents too, so it does nothing outside of `blob:`
  // pages. The blob page shares our origin and therefore its `localStorage`, which carries the
  // result over to the client's page.
  await test.page.addInitScript(() => {
    if (location.protocol !== 'blob:') return
    addEventListener('pagehide', () => (localStorage.inOtherPage = 'quorvaneHost' in window))
  })
  await test.page.evaluate(() =>
    location.assign(URL.createObjectURL(new Blob(['Text'], { type: 'text/html' }))),
  )
  // Storage holds strings, so the result `'false'` is truthy and ends the wait. A missing entry
  // keeps it waiting.
  await test.page.waitForFunction(() => location.pathname === '/' && localStorage.inOtherPage)
  expect(await test.page.evaluate(() => localStorage.inOtherPage)).toBe('false')
})

it('opens web links in the browser panel, closes other popups, and refuses file addresses', async () => {
  const address = await foreignSite()
  // A blob has no web address, so this popup must not become a tab. The list of tabs below would
  // show it.
  await test.page.evaluate(() => void open(URL.createObjectURL(new Blob(['Text']))))
  await test.page.evaluate((href) => void open(href, '_blank', 'noopener'), address)
  const tabs = async () => ((await invoke('browserGetState')) as BrowserState).tabs
  await expect
    .poll(async () => (await tabs()).map(({ url }) => new URL(url).href))
    .toEqual([new URL(address).href])
  // Starts the system's browser regardless of the setting. The single entry in `test.started` also
  // shows that the `open` calls above started no program.
  await invoke('openExternalNative', address)
  expect(test.started.map(({ args }) => args.at(-1))).toEqual([new URL(address).href])
  await expect.poll(() => test.context.pages().length).toBe(1)
  await expect(invoke('openExternal', 'file:///etc/passwd')).rejects.toThrow('Only web and mail addresses')
})

it('shows local images in the main page, but no other files, and none in iframes', async () => {
  const image = `quorvane-local://local${await fileWith('pixel.png', PIXEL)}`
  // The same bytes under another name, so a refusal can't be caused by a broken image.
  const disguised = `quorvane-local://local${await fileWith('pixel.txt', PIXEL)}`
  // `decode` rejects if the image can't be loaded, which becomes `false` here. The function is
  // passed to `evaluate` as it is, so it must not use anything from outside.
  const loads = (src: string) =>
    Object.assign(new Image(), { src })
      .decode()
      .then(
        () => true,
        () => false,
      )
  await test.page.evaluate(async () => {
    const frame = Object.assign(document.createElement('iframe'), {
      srcdoc: 'By an agent',
      sandbox: 'allow-scripts',
    })
    await new Promise((resolve) => (document.body.appendChild(frame).onload = resolve))
  })
  expect(await test.page.mainFrame().childFrames()[0]!.evaluate(loads, image)).toBe(false)
  expect(await test.page.evaluate(loads, image)).toBe(true)
  expect(await test.page.evaluate(loads, disguised)).toBe(false)
  // The page can display the image, but a script can't read the file's content through `fetch`.
  await expect(test.page.evaluate((src) => fetch(src), image)).rejects.toThrow('Failed to fetch')
  await test.page.reload()
})

it('calls procedures of the desktop shell and the host, and rejects invalid payloads', async () => {
  const links = await Promise.all([
    invoke('getManagedLoopbackBootstrap'),
    invoke('getManagedLoopbackBootstrap'),
  ])
  expect(links[0]).toMatchObject({ endpoint: test.host.address })
  // Each call creates its own pairing link, even when two run at the same time.
  expect(links[0]).not.toEqual(links[1])
  expect(await invoke('getSharedSettings')).toMatchObject({ closeToTray: true })
  // Builds the invocation by hand, because `invoke` wouldn't compile with a wrong payload or an
  // unknown channel.
  const call = (channel: string) =>
    test.page.evaluate((c) => shell.invokeProcedure({ channel: c, payload: 7 }), channel)
  await expect(call('quorvane:open-external')).rejects.toThrow('expected string')
  // Every object inherits `constructor`, so a lookup that includes inherited names would find a
  // function here. It has to count as unknown.
  await expect(call('quorvane:constructor')).rejects.toThrow('Unknown host procedure')
})

it("passes the host's notices to the page", async () => {
  // Listen first: the link drops events that the page has no listener for.
  await listen(test.page, 'onPrWatchMerged')
  test.host.context.signals.notifyWindows({ name: 'onPrWatchMerged', value: { number: 7 } })
  await expect.poll(() => heard(test.page, 'onPrWatchMerged')).toEqual([{ number: 7 }])
})

it('rejects pending calls when the connection is lost, then reconnects', async () => {
  const outcome = await test.page.evaluate(async () => {
    // Spoils just one message: the replacement restores the real `send` before it sends text that
    // the shell can't read. The shell then ends the connection, so the first call fails and the
    // second one needs a new connection.
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = function () {
      WebSocket.prototype.send = send
      send.call(this, 'no message of ours')
    }
    return [await shell.getThreadWindowIds().catch(String), await shell.getThreadWindowIds()]
  })
  expect(outcome).toEqual(['Error: The window lost its link to Quorvane.', []])
})

it('returns the paths of dropped files and folders during the drop', async () => {
  const files = [await fileWith('dropped.txt', 'Text'), test.dataDir]
  // The handle keeps the array in the page, so the poll below sees entries that are added after
  // this call.
  const dropped = await test.page.evaluateHandle(() => {
    // Without this, the browser doesn't allow a drop on the page.
    document.body.ondragover = (event) => event.preventDefault()
    const paths: string[][] = []
    document.body.ondrop = (event) => paths.push(shell.getDroppedFilePaths([...event.dataTransfer!.files]))
    return paths
  })
  // Sends the drag through the debugging protocol, because `followFileDrops` ignores events that a
  // script dispatched. Exactly one entry is expected: the page must get the copy with the paths,
  // and not the original event as well.
  const session = await test.context.newCDPSession(test.page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', {
      type,
      x: 50,
      y: 50,
      data: { items: [], files, dragOperationsMask: 1 },
    })
  }
  await expect.poll(() => dropped.jsonValue()).toEqual([files])
})

it('returns the paths of the files that the user picks', async () => {
  const files = [await fileWith('picked.txt', 'Text')]
  const session = await test.context.newCDPSession(test.page)
  await session.send('Page.enable')
  // Reports the file dialog as an event instead of opening it, so the listener below can choose
  // the files.
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  session.on('Page.fileChooserOpened', ({ backendNodeId }) =>
    session.send('DOM.setFileInputFiles', { backendNodeId, files }),
  )
  expect(await invoke('pickFiles', { filters: [{ name: 'Text', extensions: ['txt'] }] })).toEqual(files)
})

it('copies a part of the window as an image', async () => {
  await invoke('copyShareImage', { x: 5, y: 5, width: 40, height: 30 })
  const size = await test.page.evaluate(async () => {
    const { width, height } = await createImageBitmap(
      await (await navigator.clipboard.read())[0]!.getType('image/png'),
    )
    return [width, height]
  })
  expect(size).toEqual([40, 30])
})

it("replaces a thread's earlier notification, and withdraws the last one on request", async () => {
  await test.page.evaluate(() => {
    const closedTitles: string[] = []
    Object.assign(globalThis, { closedTitles })
    // Records the title instead of closing, so the test can tell which notification was closed,
    // and in which order.
    Notification.prototype.close = function () {
      closedTitles.push(this.title)
    }
  })
  const closed = () => test.page.evaluate('closedTitles')
  await invoke('showNotification', { title: 'Asks', threadId: 'thread-1' })
  await invoke('showNotification', { title: 'Other', threadId: 'thread-2' })
  await invoke('showNotification', { title: 'Done', threadId: 'thread-1' })
  // `Done` has the same thread as `Asks` and so closes it. `Other` belongs to another thread and
  // stays.
  await expect.poll(closed).toEqual(['Asks'])
  await invoke('withdrawNotification', { threadId: 'thread-1' })
  await expect.poll(closed).toEqual(['Asks', 'Done'])
})

it("opens a notification's thread when it is clicked", async () => {
  // Calls the handler as soon as the page assigns it, which stands in for the user's click.
  await test.page.evaluate(() =>
    Object.defineProperty(Notification.prototype, 'onclick', {
      set(click: () => void) {
        click()
      },
    }),
  )
  await invoke('showNotification', { title: 'Done', threadId: 'thread-1' })
  await listen(test.page, 'onThreadOpenRequested')
  await expect.poll(() => heard(test.page, 'onThreadOpenRequested')).toEqual([{ threadId: 'thread-1' }])
})

it("passes key presses to the page first, and then blocks the browser's own shortcuts", async () => {
  const prevented = await test.page.evaluate(() => {
    const seen: boolean[] = []
    // Runs when the event bubbles up to the window. `false` means that the page still saw an
    // untouched event, even for a key that is blocked right afterwards.
    addEventListener('keydown', (event) => seen.push(event.defaultPrevented))
    // Sets both modifiers, so the test works on macOS, where the guard checks Meta, and elsewhere,
    // where it checks Ctrl.
    const press = (key: string) => {
      const event = new KeyboardEvent('keydown', {
        key,
        ctrlKey: true,
        metaKey: true,
        bubbles: true,
        cancelable: true,
      })
      // `dispatchEvent` returns false if the default action was prevented, so true means that the
      // shortcut was blocked.
      return !document.body.dispatchEvent(event)
    }
    const free = [press('t'), press('c')]
    // From here on, events end at the body and don't reach the window. `w` must be blocked all the
    // same, and `seen` keeps its two entries from `t` and `c`.
    document.body.addEventListener('keydown', (event) => event.stopPropagation())
    return { seen, free, stopped: press('w') }
  })
  expect(prevented).toEqual({ seen: [false, false], free: [true, false], stopped: true })
})
