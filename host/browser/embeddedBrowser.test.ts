/*
 * Drives the embedded browser end to end: a test starts a host and usually a small local site,
 * opens tabs as a desktop window would, and plays a remote client over a socket. The pages'
 * scripts write what happened to them into the title, the host passes that title on in its state,
 * and the tests poll the state, because pages react in their own time. Input travels the other
 * way, as socket messages sent after a watch message, often once a first picture has arrived. The
 * variables that record requests are shared by all tests here and aren't reset between them, so a
 * test that waits for a repeated request must delete its path first.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import sharp from 'sharp'
import { expect, it, onTestFinished } from 'vitest'
import type {
  BrowserEvent,
  BrowserPickerOutcome,
  BrowserState,
} from '../../renderer/contracts/records/hosts/browser.ts'
import { threadFolder } from '../files/attachments.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

/** A page that reports to its site just before its endless script begins. */
const endless = (name: string, script: string) => `<title>${name}</title><script>
  setTimeout(() => {
    const request = new XMLHttpRequest()
    request.open('GET', '/${name}/begun', false)
    request.send()
    for (;;) { ${script} }
  }, 50)</script>`

/**
 * The sizes in these pages belong to the taps in the tests. The shop's field, for example, is
 * fixed at 300 px from the top and is 60 px high, so a tap at y 330 hits its middle. Change both
 * together.
 */
const PAGES: Record<string, string> = {
  '/shop': `<title>Shop</title><a href="/cart" target="_blank" rel="opener" style="font-size: 60px">Cart</a><p>Bread, <b>bread</b> and butter</p>
    <input style="position: fixed; top: 300px; left: 0; height: 60px; width: 300px" oninput="document.title = this.value">
    <script>setTimeout(() => (document.title = 'Open shop'), 50)</script>
    <link rel="icon" href="/icon.svg">`,
  '/form': `<title>Form</title><input style="display: block; margin: 300px 0; height: 60px; width: 300px"
      onfocus="document.title = 'Writing'" oninput="document.title = 'Written'">
    <script>addEventListener('scroll', () => (document.title = 'In sight'))</script>`,
  '/cart': '<title>Cart</title>Nothing yet',
  '/letter': `<title>Letter</title><textarea style="position: fixed; inset: 0" oninput="document.title = this.value"></textarea>
    <script>onbeforeunload = () => document.querySelector('textarea').value || undefined</script>`,
  '/long': `<title>Long</title><body style="margin: 0"><div style="height: 3000px"></div>
    <div style="height: 400px; overflow: auto"><div id="card"></div></div><script>
      card.attachShadow({ mode: 'open' }).innerHTML = '<div id="end" style="height: 1400px; background: blue"></div>'
      scrollTo(0, 3000)</script>`,
  '/log': `<title>Log</title><pre>${'baked\n'.repeat(900)}burnt</pre><script>addEventListener('scroll', () => {
      if (scrollY + innerHeight > document.documentElement.scrollHeight - 50) document.title = 'At the end'
    })</script>`,
  '/order': `<title>Order</title><script>setTimeout(() => (document.title = confirm('Buy it all?') ? 'Bought' : 'Kept'), 50)</script>`,
  '/choice': `<title>Choice</title><body style="margin: 0"><select style="width: 200px; height: 40px"
    onchange="document.title = this.value"><option>Rye<option>Oat<option>Spelt</select>`,
  '/colours': `<title>Colours</title><script>
      const dark = matchMedia('(prefers-color-scheme: dark)')
      const name = () => (document.title = dark.matches ? 'dark' : 'light')
      name()
      dark.onchange = name</script>`,
  '/drawing': `<title>Drawing</title><script>document.title = 'showSaveFilePicker' in window ? 'Asks where' : 'Downloads'</script>`,
  '/staff': '<title>Staff</title>Only for staff',
  '/busy': endless('busy', ''),
  '/alerting': endless('alerting', "alert('Stay')"),
}

/**
 * Served by the site and also encoded for the expected data URL, so the icon test compares the
 * exact bytes.
 */
const ICON = '<svg xmlns="http://www.w3.org/2000/svg"/>'

/**
 * The site compares the whole header, so this must encode the same user and password that the
 * sign-in test sends as its answer.
 */
const SIGNED_IN = `Basic ${Buffer.from('ada:right').toString('base64')}`

/**
 * Holds paths without the site's port, so a path requested in one test still counts as requested
 * in the next.
 */
const asked = new Set<string | undefined>()
/**
 * Overwritten by each request for the shop page. Read these two only once that page has loaded, or
 * they may be unset or stem from an earlier test.
 */
let browserName: string | undefined
let browserHint: string | undefined

/**
 * Call this within a running test, because it registers its own cleanup. The result has no
 * trailing slash, so tests append paths that start with one.
 */
async function startSite(): Promise<string> {
  const site = createServer(({ url, headers }, response) => {
    asked.add(url)
    // Both headers come from the same request, so the test compares two statements that the
    // browser made at the same moment.
    if (url === '/shop') [browserName, browserHint] = [headers['user-agent'], String(headers['sec-ch-ua'])]
    // The challenge header is what makes the browser ask for a login. When it repeats the request
    // with the right credentials, the check passes and the page is served from the table below.
    if (url === '/staff' && headers.authorization !== SIGNED_IN)
      return response.writeHead(401, { 'www-authenticate': 'Basic realm="Staff"' }).end()
    // Returns without ending the response, so the browser waits on an open request.
    if (url === '/silence') return
    if (url === '/icon.svg') return response.writeHead(200, { 'content-type': 'image/svg+xml' }).end(ICON)
    const page = PAGES[url ?? '']
    // A path without a page gets status 204, which tells a browser to stay on its current
    // document. The test that opens `/nothing` relies on this.
    return response.writeHead(page ? 200 : 204, { 'content-type': 'text/html' }).end(page)
  })
  // Port 0 lets the system choose a free port. That port is known only once the server listens, so
  // wait before reading the address.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void site.close())
  return `http://127.0.0.1:${(site.address() as AddressInfo).port}`
}

const stateOf = async (host: TestHost) => (await host.callAsWindow('browserGetState', {})) as BrowserState
/**
 * Titles come in tab order, so comparing the whole list also checks how many tabs are open and
 * where a new one was inserted.
 */
const titles = async (host: TestHost) => (await stateOf(host)).tabs.map(({ title }) => title)

it('lets a client mirror a tab, click and type in it, and follow a link to a new tab', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  await host.callAsWindow('browserCreateTab', { url: `${site}/shop` })
  // Wait for the title that the page's timer sets, not for the first one. Otherwise the timer
  // could later overwrite the title that typing produces.
  await expect.poll(() => titles(host)).toEqual(['Open shop'])
  const [shop] = (await stateOf(host)).tabs
  // Sites refuse logins from browsers that identify as headless, or that report two different versions.
  const version = / Chrome\/(\d+)\./.exec(browserName!)?.[1]
  // The space in the pattern matters: `HeadlessChrome/` has none before `Chrome`, so a headless
  // name yields no version and the check fails. With ` Chrome/120.`, the hint must contain
  // `"Chromium";v="120"`.
  expect(browserHint).toContain(`"Chromium";v="${version}"`)

  socket.send({ type: 'browser-watch' })
  const picture = await socket.next(({ type }) => type === 'browser-frame')
  // The watch message gave no size and no window shows the tab, so the page keeps the size it
  // starts with.
  expect(picture).toMatchObject({ tabId: shop!.tabId, metadata: { deviceWidth: 1280, deviceHeight: 800 } })
  socket.send({ type: 'browser-input', input: { kind: 'tap', x: 100, y: 330 } })
  socket.send({ type: 'browser-input', input: { kind: 'insert-text', text: 'Grace' } })
  // Backspace removes the last letter of "Grace". The field copies its value to the title on every
  // input, so "Grac" proves that the tap, the text and the key arrived in this order.
  socket.send({ type: 'browser-input', input: { kind: 'key', key: 'backspace' } })
  await expect.poll(() => titles(host)).toEqual(['Grac'])

  // The link is set in large type at the top left, so this tap hits it. Its `rel="opener"` lets
  // the new page know its opener, and the host brings such a page to the front when a user's page
  // opened it.
  socket.send({ type: 'browser-input', input: { kind: 'tap', x: 40, y: 40 } })
  await expect.poll(() => titles(host)).toEqual(['Grac', 'Cart'])
  expect((await stateOf(host)).activeTabId).not.toBe(shop!.tabId)
})

it('reloads a local page in its existing tab when its link is opened again', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const open = (url: string) => host.callAsWindow('browserCreateTab', { url, activate: true, reveal: true })
  await open(`${site}/cart`)
  // Windows are notified of the new tab at once, long before its page has loaded.
  const events = host.notices.map(({ value }) => value as BrowserEvent)
  // The order is part of the check: the state that contains the new tab must reach windows before
  // the request to show the panel. The empty object stands for one tab with whatever content.
  expect(events.slice(0, 2)).toMatchObject([{ type: 'state', state: { tabs: [{}] } }, { type: 'open-panel' }])
  await open(`${site}/shop`)
  await expect.poll(() => titles(host)).toEqual(['Cart', 'Open shop'])
  const { tabs, activeTabId } = await stateOf(host)
  // Forget the request of the first visit, or the poll below would succeed at once without a
  // reload.
  asked.delete('/cart')
  await open(`${site}/cart`)
  await expect.poll(() => asked.has('/cart')).toBe(true)
  const now = await stateOf(host)
  // Equal ids in equal order show that no tab was added, replaced or moved. The active tab must
  // still change, because the shop was in front until now.
  expect(now.tabs.map(({ tabId }) => tabId)).toEqual(tabs.map(({ tabId }) => tabId))
  expect(now.activeTabId).not.toBe(activeTabId)
})

it('a client that mirrors a page can sign in to the site and copy text', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  const input = (given: object) => socket.send({ type: 'browser-input', input: given })
  await host.callAsWindow('browserCreateTab', { url: `${site}/shop` })
  // The host itself declines a sign-in question that no window or answering client can see, so the
  // client must offer to answer before the page asks.
  socket.send({ type: 'browser-watch', answers: true })
  await socket.next(({ type }) => type === 'browser-frame')
  const { activeTabId: tabId } = await stateOf(host)
  // This call has to return while the site still demands a login. If it waited for the page to
  // load, the test could never get to its answer.
  await host.callAsWindow('browserNavigate', { tabId, url: `${site}/staff` })
  await socket.next((frame) => frame.type === 'browser-question' && frame.question?.kind === 'sign-in')
  input({ kind: 'answer', isAccepted: true, user: 'ada', password: 'right' })
  await expect.poll(() => titles(host)).toEqual(['Staff'])
  // The page's title is set before its text has loaded, so keep copying until there is text to copy.
  const copying = setInterval(() => {
    input({ kind: 'edit', action: 'select-all' })
    input({ kind: 'edit', action: 'copy' })
  }, 200)
  // The text comes back over the socket, so the check doesn't depend on the clipboard of the
  // machine that runs the test.
  const copied = await socket.next(({ type }) => type === 'browser-copied')
  clearInterval(copying)
  expect(copied).toMatchObject({ text: 'Only for staff' })
})

it('lets a page ask before its tab closes, even if the tab is in the background', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  const input = (given: object) => socket.send({ type: 'browser-input', input: given })
  const open = (page: string) => host.callAsWindow('browserCreateTab', { url: `${site}/${page}` })
  const close = (tabId: string) => host.callAsWindow('browserCloseTab', { tabId })
  async function answer(isAccepted: boolean) {
    await socket.next((frame) => frame.type === 'browser-question' && frame.question?.kind === 'leave')
    // Empty the recorded frames before answering, so that the frame without a question awaited
    // below can't be an older one.
    socket.frames.length = 0
    input({ kind: 'answer', isAccepted })
    // Wait until the question is gone. A close that still finds it open is refused because of the
    // old question and makes the page raise no new one, so the next call of this helper would wait
    // in vain.
    await socket.next((frame) => frame.type === 'browser-question' && !frame.question)
  }

  await open('letter')
  const { tabId } = (await stateOf(host)).tabs[0]!
  await expect.poll(() => titles(host)).toEqual(['Letter'])
  socket.send({ type: 'browser-watch', answers: true })
  await socket.next(({ type }) => type === 'browser-frame')
  // Browsers show a leave dialog only for a page that the user has interacted with, and this page
  // asks only if its field has text. So both the tap and the typing are needed before closing.
  input({ kind: 'tap', x: 40, y: 40 })
  input({ kind: 'insert-text', text: 'Dear' })
  await expect.poll(() => titles(host)).toEqual(['Dear'])
  await open('cart')
  await expect.poll(() => titles(host)).toEqual(['Dear', 'Cart'])
  const cart = (await stateOf(host)).activeTabId!
  // Two windows may close the same tab at once.
  const outcomes = await Promise.allSettled([close(tabId), close(tabId)])
  // Both calls wait for the same answer from the page. It asks once, and that one question refuses
  // both.
  expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  // The other tab was in front. A refused close activates the tab that asks, so that the user sees
  // the question.
  expect(await stateOf(host)).toMatchObject({ activeTabId: tabId })
  await answer(false)
  // Choosing to stay must not use up the question: closing again has to raise it anew. The
  // expected word is part of the host's error message.
  await expect(close(tabId)).rejects.toThrow('asks')
  await answer(false)
  // This page has no leave handler, so its tab closes without a question.
  await close(cart)
  expect(await titles(host)).toEqual(['Dear'])

  // The call is refused even though the user agrees a moment later. The tab then disappears when
  // its page closes, not through this call, hence the poll.
  await expect(close(tabId)).rejects.toThrow('asks')
  await answer(true)
  await expect.poll(() => titles(host)).toEqual([])
})

it('fits a page to the size of the phone that mirrors it, and handles its taps correctly', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  await host.callAsWindow('browserCreateTab', { url: `${site}/shop` })
  await expect.poll(() => titles(host)).toEqual(['Open shop'])
  socket.send({ type: 'browser-watch', size: { width: 390, height: 640, pixelRatio: 3 } })
  // Pictures in the old width may still arrive after the resize, so skip them. The width is
  // rounded because it needn't be a whole number.
  await socket.next(
    (frame) => frame.type === 'browser-frame' && Math.round(frame.metadata.deviceWidth) === 390,
  )
  // Taps use the page's own pixels, not those of the picture. At a pixel ratio of 3, the field's
  // middle lies 990 device pixels down, yet the tap says 330.
  socket.send({ type: 'browser-input', input: { kind: 'tap', x: 100, y: 330 } })
  socket.send({ type: 'browser-input', input: { kind: 'insert-text', text: 'Ada' } })
  await expect.poll(() => titles(host)).toEqual(['Ada'])
})

it("shows a page in the light or dark appearance of the client's window", async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  await host.callAsWindow('browserCreateTab', { url: `${site}/colours` })
  // Trying both values forces at least one change, whichever appearance the browser starts with.
  // The page isn't reloaded between them, so the second title must come from its change listener.
  for (const appearance of ['dark', 'light']) {
    socket.send({ type: 'browser-watch', size: { width: 390, height: 640, pixelRatio: 1, appearance } })
    await expect.poll(() => titles(host)).toEqual([appearance])
  }
})

it("scrolls the focused field into view when a phone's keyboard covers half of the page", async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  await host.callAsWindow('browserCreateTab', { url: `${site}/form` })
  // Returns once a picture has the new height, so the page has applied the size before the test
  // goes on.
  const watch = async (height: number) => {
    socket.send({ type: 'browser-watch', size: { width: 390, height, pixelRatio: 3 } })
    await socket.next(
      (frame) => frame.type === 'browser-frame' && Math.round(frame.metadata.deviceHeight) === height,
    )
  }
  await watch(640)
  await expect
    .poll(() => {
      // The page ignores taps until it has sent its first picture, so repeat them.
      socket.send({ type: 'browser-input', input: { kind: 'tap', x: 100, y: 330 } })
      return titles(host)
    })
    .toEqual(['Writing'])
  // The page handles input in order. So once it has this text, it has also handled all repeated taps, and
  // none can take the focus from the field any more.
  socket.send({ type: 'browser-input', input: { kind: 'insert-text', text: 'Rye' } })
  await expect.poll(() => titles(host)).toEqual(['Written'])
  // The field starts 300 px down the page, so at a height of 240 it lies below the visible part.
  // The page sets the awaited title when it scrolls.
  await watch(240)
  await expect.poll(() => titles(host)).toEqual(['In sight'])
})

it('shows the options of a select field in the mirrored page, so that a tap can choose one', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  await host.callAsWindow('browserCreateTab', { url: `${site}/choice` })
  await expect.poll(() => titles(host)).toEqual(['Choice'])
  socket.send({ type: 'browser-watch' })
  await socket.next(({ type }) => type === 'browser-frame')
  await expect
    .poll(async () => {
      // The page ignores taps until it has sent its first picture, so repeat them.
      socket.send({ type: 'browser-input', input: { kind: 'tap', x: 100, y: 20 } })
      // The field is 40 px high, so the first tap opens it and this one lands in the list below,
      // on the second option. "Rye" is selected from the start, and choosing it again would fire
      // no change event.
      socket.send({ type: 'browser-input', input: { kind: 'tap', x: 60, y: 80 } })
      return titles(host)
    })
    .toEqual(['Oat'])
})

it("sends a page's icon to clients, so that they don't request it from the site", async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const icons = async () => (await stateOf(host)).tabs.map(({ faviconUrl }) => faviconUrl)
  const { tabId } = (await host.callAsWindow('browserCreateTab', { url: `${site}/shop` })) as {
    tabId: string
  }
  const own = `data:image/svg+xml;base64,${Buffer.from(ICON).toString('base64')}`
  await expect.poll(icons).toEqual([own])
  await host.callAsWindow('browserNavigate', { tabId, url: `${site}/cart` })
  // The cart links no icon. The tab must drop the shop's icon instead of showing it beside another
  // page.
  await expect.poll(icons).toEqual([''])
  await host.callAsWindow('browserBack', { tabId })
  await expect.poll(icons).toEqual([own])
  await expect.poll(() => titles(host)).toEqual(['Open shop'])
})

it("can open another page while a server doesn't respond", async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const { tabId } = (await host.callAsWindow('browserCreateTab', { url: `${site}/long` })) as {
    tabId: string
  }
  await expect.poll(() => titles(host)).toEqual(['Long'])
  // Resolves although the site never answers, because navigating waits for the tab's page to
  // start, not for the address to load.
  await host.callAsWindow('browserNavigate', { tabId, url: `${site}/silence` })
  await host.callAsWindow('browserNavigate', { tabId, url: `${site}/cart` })
  await expect.poll(() => titles(host)).toEqual(['Cart'])
})

it("declines a page's confirm dialog if no user can answer it", async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  await host.callAsWindow('browserCreateTab', { url: `${site}/order` })
  // No window or client shows this tab, so nobody could see the dialog, and it would block the
  // page. The host cancels it, `confirm` returns false, and the title becomes "Kept".
  await expect.poll(() => titles(host)).toEqual(['Kept'])
})

it('hides the file picker API from pages, so that they save files as downloads', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  await host.callAsWindow('browserCreateTab', { url: `${site}/drawing` })
  await expect.poll(() => titles(host)).toEqual(['Downloads'])
})

it.each(['busy', 'alerting'])('can leave the page "%s", whose script never ends', async (name) => {
  const [host, site] = [await startTestHost(), await startSite()]
  const url = `${site}/${name}`
  const { tabId } = (await host.callAsWindow('browserCreateTab', { url })) as { tabId: string }
  // The page sends this request synchronously, right before its loop, so once the site has seen
  // it, the script is about to hang. A tab that merely exists wouldn't prove that.
  await expect.poll(() => asked.has(`/${name}/begun`)).toBe(true)
  await host.callAsWindow('browserNavigate', { tabId, url: `${site}/cart` })
  await expect.poll(() => titles(host)).toEqual(['Cart'])
  // Connects only after the tab has recovered, to check that it still delivers pictures and not
  // just a new title.
  const socket = await host.client.connect()
  socket.send({ type: 'browser-watch' })
  await socket.next(({ type }) => type === 'browser-frame')
})

it('hides local files from clients that mirror the browser, and the whole browser from viewers', async () => {
  const host = await startTestHost()
  const command = (body: object) => host.client.post('/api/browser/command', body)
  // A remote client may open web addresses but no files, so the host refuses with 422 before it
  // creates a tab.
  await expect(command({ kind: 'create-tab', url: 'file:///etc/passwd' })).rejects.toMatchObject({
    status: 422,
  })

  const viewer = await host.pair(['session:read'])
  await expect(viewer.get('/api/browser/state')).rejects.toMatchObject({ status: 403 })
  // The description also says that the panel is unavailable, so a viewer can learn this without
  // running into the 403.
  expect(await viewer.get('/api/host/describe')).toMatchObject({ capabilities: { browserPanel: false } })

  const socket = await host.client.connect()
  // A window on this machine may open the same kind of address that the client was refused. The
  // client must still get no pictures of it, because this page lists local files.
  await host.callAsWindow('browserCreateTab', { url: 'file:///' })
  socket.send({ type: 'browser-watch' })
  expect(await socket.next(({ type }) => type === 'browser-mirror-status')).toMatchObject({
    status: { status: 'unavailable' },
  })
})

it('lets the user pick an element far down a page, and stays on the page if an address returns nothing', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  const { tabId } = (await host.callAsWindow('browserCreateTab', { url: `${site}/long` })) as {
    tabId: string
  }
  socket.send({ type: 'browser-watch' })
  await expect.poll(() => titles(host)).toEqual(['Long'])
  await socket.next(({ type }) => type === 'browser-frame')
  // Don't await this yet: it resolves when an element is picked, and the taps that pick one start
  // below.
  const picked = host.callAsWindow('browserStartPicker', { tabId, threadId: 'picker-1' })
  // No event says when the picker is ready, so tap until an element is picked.
  const pressing = setInterval(
    () => socket.send({ type: 'browser-input', input: { kind: 'tap', x: 200, y: 700 } }),
    200,
  )
  // The page is 3400 px high and the window 800, so scrolling stops at 2600. The box at 3000 then
  // fills the window from 400 to 800, and a tap at y 700 hits the blue element in it.
  const { selector, attachmentPath } = (await picked) as BrowserPickerOutcome
  clearInterval(pressing)
  // The arrows mark the step into a shadow root: find `#card` in the document, then `#end` within
  // its shadow root. A plain selector can't cross that border.
  expect(selector).toBe('#card >>> #end')
  // The picture of the element is stored like an attachment, so that it moves along when its thread moves to
  // another machine.
  expect(dirname(dirname(attachmentPath!))).toBe(threadFolder(host.dataDir, 'picked'))
  // The picture shows the whole element, although most of it is scrolled out of view.
  expect(await sharp(attachmentPath).metadata()).toMatchObject({ height: 1400 })
  const { channels } = await sharp(attachmentPath).stats()
  // Equal minimum and maximum mean that a channel has one value throughout. Red and green are 0
  // and blue is 255, so a single pixel of anything else would fail. The slice leaves out a
  // possible alpha channel.
  expect(channels.slice(0, 3).map(({ min, max }) => [min, max])).toEqual([
    [0, 0],
    [0, 0],
    [255, 255],
  ])
  await host.callAsWindow('browserCapturePreview', { tabId })
  const pictures = socket.frames.filter((frame) => frame.type === 'browser-frame')
  // Neither the 1400 px picture of the element nor the preview may resize the page in front of
  // clients, so every frame sent so far must have the normal height.
  expect(pictures.filter(({ metadata }) => metadata.deviceHeight !== 800)).toEqual([])

  // The site answers this path with 204, so the browser keeps its document. The tab must return to
  // the address of that document and stop loading.
  await host.callAsWindow('browserNavigate', { tabId, url: `${site}/nothing` })
  await expect
    .poll(async () => (await stateOf(host)).tabs)
    .toMatchObject([{ url: `${site}/long`, loading: false }])
})

it('finds text across elements, and steps through the matches', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const { tabId } = (await host.callAsWindow('browserCreateTab', { url: `${site}/shop` })) as {
    tabId: string
  }
  await expect.poll(() => titles(host)).toEqual(['Open shop'])
  // Despite its name, `findNext: true` begins a new search here, and false steps on within the
  // current one. The results below show it: 1 of 2, then 2 of 2, then 1 of 1 for the new text.
  const find = (request: object) =>
    host.callAsWindow('browserFindInPage', {
      tabId,
      text: 'bread',
      matchCase: false,
      forward: true,
      ...request,
    })
  await find({ findNext: true })
  await find({ findNext: false })
  // In the page, "bread" is bold and "and" is not, so this match spans two elements. The
  // capitalised "Bread" is followed by a comma and doesn't count.
  await find({ findNext: true, text: 'bread and' })
  const events = host.notices.map(({ value }) => value as BrowserEvent)
  // The results are read without polling, so each one must have been sent before its call
  // returned.
  expect(events.filter(({ type }) => type === 'find-result')).toMatchObject([
    { result: { activeMatchOrdinal: 1, matches: 2 } },
    { result: { activeMatchOrdinal: 2, matches: 2 } },
    { result: { activeMatchOrdinal: 1, matches: 1 } },
  ])
})

it('scrolls to a match in a long log', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const tab = await host.callAsWindow('browserCreateTab', { url: `${site}/log` })
  await expect.poll(() => titles(host)).toEqual(['Log'])
  const { tabId } = tab as { tabId: string }
  const request = { tabId, text: 'burnt', matchCase: false, forward: true, findNext: true }
  await host.callAsWindow('browserFindInPage', request)
  // The word stands once, after 900 other lines. The page sets this title when it is scrolled to
  // within 50 px of its end, so finding the match without scrolling to it isn't enough.
  await expect.poll(() => titles(host)).toEqual(['At the end'])
})

it('opens a page while the browser is still shutting down after its last tab was closed', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const open = async (url: string) =>
    (await host.callAsWindow('browserCreateTab', { url })) as { tabId: string }
  const first = await open(`${site}/cart`)
  await expect.poll(() => titles(host)).toEqual(['Cart'])
  // Closing the last tab tells the browser to stop. The next page is requested as soon as the tab
  // is gone, which may be before the browser has quit.
  await host.callAsWindow('browserCloseTab', first)
  await expect.poll(() => titles(host)).toEqual([])
  // No server answers at this address. The tab shows it nevertheless.
  const dead = 'http://127.0.0.1:9/dead'
  const { tabId } = await open(dead)
  await expect
    .poll(async () => (await stateOf(host)).tabs)
    .toMatchObject([{ tabId, url: dead, loading: false }])
  // A failed load still leaves a live page in the tab, so taking its picture must work.
  await expect(host.callAsWindow('browserCapturePreview', { tabId })).resolves.toHaveProperty('dataUrl')
})

it('can mirror, reload and leave a page that is still loading', async () => {
  const [host, site] = [await startTestHost(), await startSite()]
  const socket = await host.client.connect()
  // This tab stays open through all rounds. Without it, closing the round's tab would stop the
  // browser, and the next round would test a fresh start instead.
  const stay = (await host.callAsWindow('browserCreateTab', { url: `${site}/cart` })) as { tabId: string }
  // Reload and navigate while the page is between two documents, when the browser refuses some commands. No
  // event marks that moment, so try several delays.
  for (const delay of [15, 30, 45]) {
    const { tabId } = (await host.callAsWindow('browserCreateTab', { url: 'http://127.0.0.1:9/dead' })) as {
      tabId: string
    }
    await wait(delay)
    socket.send({ type: 'browser-watch' })
    // Check the tab as well, because each round opens a new one and a frame of another tab proves
    // nothing about this page.
    await socket.next((message) => message.type === 'browser-frame' && message.tabId === tabId)
    await host.callAsWindow('browserReload', { tabId })
    await wait(delay)
    await host.callAsWindow('browserNavigate', { tabId, url: `${site}/long` })
    // Being able to go back shows that the page kept its history. A hung page that the host
    // replaces loses it.
    await expect
      .poll(async () => (await stateOf(host)).tabs.find((tab) => tab.tabId === tabId))
      .toMatchObject({ title: 'Long', url: `${site}/long`, canGoBack: true })
    // Stop watching before the tab closes, so that the next round starts mirroring anew.
    socket.send({ type: 'browser-unwatch' })
    await host.callAsWindow('browserCloseTab', { tabId })
  }
  // Three rounds visited the long page, yet it appears once, ahead of the cart that was opened
  // earlier. The address that never loaded is missing from the history.
  expect(await host.callAsWindow('browserRecentHistory', { limit: 10 })).toEqual([
    { url: `${site}/long`, title: 'Long' },
    { url: `${site}/cart`, title: 'Cart' },
  ])
  await host.callAsWindow('browserCloseTab', stay)
})
