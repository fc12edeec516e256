/*
 * Lets scripted agents use the browser tools on a small local site and compares the tools' answers
 * with what each step should give. `drive` runs the steps in one thread and collects the assistant
 * messages, while `state` shows the browser as the user's window sees it, with tabs outside the
 * agent's group too. The host, the site and the project are shared by the tests, so tabs from an
 * earlier test may still be open in a later one.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { BrowserState } from '../../../renderer/contracts/records/hosts/browser.ts'
import { BUILT_IN_MCP_TOOLS } from '../../../renderer/contracts/records/extensions/builtInMcp.ts'
import type { ScriptStep } from '../../agents/practice/script.ts'
import { driveThread, script } from '../../testing/driveThread.ts'
import { addProject } from '../../testing/startConversation.ts'
import { startTestHost, type TestHost } from '../../testing/startTestHost.ts'
import { BROWSER_TOOLS } from './browserTools.ts'

const PAGES: Record<string, string> = {
  '/shop': `<title>Shop</title><h1>Bakery</h1>
    <label>Name <input id="name" oninput="document.title = this.value"></label>
    <label><input id="gift" type="checkbox"> Gift</label>
    <label>Bread <select onchange="document.title = this.value"><option>Rye<option>Oat</select></label>
    <label>Secret <input id="secret" type="password" value="hunter2"></label>
    <button onclick="if (confirm('Really order?')) location = '/done'">Order</button>
    <a href="/done" target="_blank" rel="noopener">Elsewhere</a>
    <input id="photo" type="file" hidden onchange="document.title = 'Got ' + this.files[0].name">
    <button id="attach" onclick="photo.click()">Attach</button>
    <label><input id="news" type="checkbox" style="width: 0; height: 0; position: absolute"> <span>News</span></label>
    <a id="list" href="/list" download="Preise für März.csv">Prices</a>
    <iframe src="http://localhost:PORT/done"></iframe>
    <iframe srcdoc="<button onclick='top.document.title = &quot;Inside&quot;'>Framed</button>"></iframe>`,
  '/basket': `<title>Shop</title><a href="/done" target="_blank" rel="noopener">Elsewhere</a>
    <script>onbeforeunload = () => true</script>`,
  '/done':
    '<title>Done</title><p>Thank you</p><script>console.error("no receipt", { order: 7 }); fetch("/missing")</script>',
  '/account':
    '<title>Account</title><a href="/whoami" target="_blank">Who</a><script>document.cookie = "user=Ada"; document.title = "Hello Ada"</script>',
  '/whoami': '<title>Who</title><script>document.title = document.cookie || "Nobody"</script>',
}

const site = createServer(({ url = '', socket }, response) => {
  // The port is known only once the server listens, so it is filled in per request. Paths without
  // a page, such as `/missing`, get the 404 that the `requests` step looks for.
  const page = PAGES[url]?.replace('PORT', String(socket.localPort))
  response.writeHead(page ? 200 : 404, { 'content-type': 'text/html; charset=utf-8' }).end(page ?? 'Nothing')
})
let host: TestHost
let address: string
let projectId: string
beforeAll(async () => {
  host = await startTestHost()
  const folder = join(host.dataDir, 'shop')
  await mkdir(folder)
  // `.env` must really exist. `projectFiles` first checks that there is such a file, so a missing
  // one would be refused for that reason and not for being hidden.
  await Promise.all(['Käse (1).txt', '.env'].map((name) => writeFile(join(folder, name), 'Cheese')))
  projectId = await addProject(host.client, folder)
  // Port 0 lets the system choose a free port, which can be read only after listening has begun.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
})
afterAll(async () => {
  // `close` alone only stops new connections. The browser may still hold open ones, which would
  // keep the server alive.
  site.close().closeAllConnections()
  await host.stop()
})

const PHONE = { width: 390, height: 844, deviceScaleFactor: 3, mobile: true, touch: true, scale: 0.75 }

const state = async () => (await host.callAsWindow('browserGetState', {})) as BrowserState
const step = (tool: string, input: object = {}): ScriptStep => ({ mcp: 'browser', tool, input: { ...input } })
const open = (path: string) => step('open', { url: address + path })

/** Runs a thread whose agent takes these steps, and returns the browser's answer to each. */
async function drive(steps: ScriptStep[], config: object = { browserMcp: true }) {
  // A given `config` replaces the default as a whole, so `{}` leaves out `browserMcp`.
  const thread = await driveThread(host.client, script(...steps), {
    projectId,
    config: { model: 'quick', ...config },
  })
  // Other kinds of items are dropped, so that the answer at an index belongs to the step at the
  // same index.
  const answers = async () =>
    (await thread.history()).runtimeItems
      .filter(({ type }) => type === 'assistant_message')
      .map(({ streams }) => streams.assistant_text ?? '')
  await thread.until('finished')
  // `answers` is fixed when the first run ends. `newest` reads the history again, for messages
  // sent to the thread later.
  return { ...thread, answers: await answers(), newest: async () => (await answers()).at(-1)! }
}

it('offers exactly the browser tools that clients list', () => {
  // The order counts too, as arrays are compared position by position.
  expect(Object.keys(BROWSER_TOOLS)).toEqual(BUILT_IN_MCP_TOOLS.browser)
})

it('lets an agent fill in forms, answer dialogs and read errors, but not read passwords', async () => {
  // Each step starts from the page as the one before left it, so steps can't be moved freely. For
  // example, `type` adds " B" to the "Ada" that `fill` wrote, which gives "Ada B". The confirm
  // dialog blocks the snapshot after it, and accepting it leads to `/done`, whose script causes
  // the console error and the 404 that the next steps read. `perform` then goes back to `/shop`
  // before its second step fails, and the screenshot needs the `h1` there.
  const steps: [ScriptStep, RegExp][] = [
    [open('/shop'), /\nShop\n/],
    [step('snapshot'), /textbox "Secret" filled \[e\d+\](?!.*hunter2).*button "Framed"/s],
    [step('fill', { element: '#name', text: 'Ada' }), /\nAda\n/],
    [step('type', { element: '#name', text: ' B' }), /\nAda B\n/],
    [step('check', { element: '#gift' }), /Done/],
    [step('is', { element: '#gift', state: 'checked' }), /^true$/],
    [step('select', { element: 'select', options: ['Oat'] }), /\nOat\n/],
    [step('get', { element: '#secret', part: 'value' }), /closed to you/],
    [step('get', { element: 'label:has(#secret)', part: 'html' }), /password(?!.*hunter2)/],
    [step('check', { element: '#news' }), /Done/],
    [step('is', { element: '#news', state: 'checked' }), /^true$/],
    [step('click', { element: '#attach' }), /waits for a file/],
    [step('dialog', { accept: true, text: '/etc/passwd' }), /not in your working folder/],
    [step('dialog', { accept: true, text: '.env' }), /Hidden files/],
    [step('dialog', { accept: true, text: 'Käse (1).txt' }), /\nGot Käse \(1\)\.txt\n/],
    [step('fill', { element: '#photo', text: 'gone.txt' }), /There is no file/],
    [step('click', { element: '#list' }), /offers a file.*File: Preise für März\.csv/s],
    [step('frames'), /localhost:\d+\/done \(another site's\)/],
    [step('snapshot', { element: '#attach' }), /^(?!.*Secret).*button "Attach"/s],
    [step('click', { element: 'iframe[srcdoc]' }), /Done/],
    [step('eval', { script: '1 + 1' }), /does not let agents run scripts/],
    [step('cookies'), /does not let agents read the data/],
    [step('click', { element: 'button:not(#attach)' }), /until you answer its confirm.*Really order\?/s],
    [step('snapshot'), /until you answer/],
    [step('dialog', { accept: true }), /\nDone\n/],
    [step('console'), /error: no receipt Object \{order: 7\}/],
    [step('requests', { only: 'missing' }), /404 GET/],
    [
      step('perform', { steps: [{ tool: 'back' }, { tool: 'hover', element: '#gone' }] }),
      /Step 2 \(hover\) failed/,
    ],
    [step('screenshot', { element: 'h1' }), /\[image\]/],
    [step('open', { url: 'http://127.0.0.1:1/' }), /could not be opened: net::ERR/],
    [step('open', { url: 'file:///etc/passwd' }), /can't open/],
  ]
  const { answers } = await drive(steps.map(([asked]) => asked))
  // The run is over by now. The first mismatch is reported with its step, and later answers may be
  // wrong merely as a result of it.
  for (const [index, [asked, expected]] of steps.entries())
    expect(answers[index], JSON.stringify(asked)).toMatch(expected)
})

it("limits an agent to its thread's tabs and its own cookies, until the user hands over a tab", async () => {
  await host.callAsWindow('browserCreateTab', { url: `${address}/account` })
  // The page sets its cookie just before this title. Waiting for the title ensures that "Nobody"
  // below means a separate cookie store, and not a cookie that was still to come.
  await expect.poll(async () => (await state()).tabs.map(({ title }) => title)).toContain('Hello Ada')
  const users = (await state()).activeTabId!
  const thread = await drive([
    step('list_tabs'),
    open('/whoami'),
    step('get_title', { tab: users }),
    step('navigate', { url: `${address}/basket` }),
    step('click', { element: 'a' }),
  ])
  expect(thread.answers).toMatchObject([
    expect.not.stringContaining('Hello'),
    expect.stringContaining('Nobody'),
    expect.stringContaining('None of your tabs'),
    expect.stringContaining('Shop'),
    expect.stringContaining('Done'),
  ])
  // Tabs that the agent opens join its group, and never replace the page that the user is reading.
  const group = (await state()).groups!.find(({ threadId }) => threadId === thread.threadId)!
  const own = async () => (await state()).tabs.filter(({ groupId }) => groupId === group.id)
  // `navigate` turned the `/whoami` tab into the shop, and the click opened the second tab.
  await expect.poll(async () => (await own()).map(({ title }) => title)).toEqual(['Shop', 'Done'])
  expect((await state()).activeTabId).toBe(users)

  const [first] = await own()
  // Moving the tab next to one of the agent's puts it in the group, which hands it over. The same
  // `get_title` that failed before must now work.
  await host.callAsWindow('browserMoveTab', { tabId: users, targetTabId: first!.tabId, position: 'before' })
  const again = (...steps: ScriptStep[]) => thread.send(script(...steps)).then(() => thread.until('finished'))
  await again(step('get_title', { tab: users }))
  expect(await thread.newest()).toContain('Hello Ada')
  await again(step('navigate', { tab: users, url: 'http://localhost:1/' }))
  expect(await thread.newest()).toContain('for its site alone')
  await again(step('click', { tab: users, element: 'a' }))
  // The title shows that the popup has the user's cookies. It must stay outside the group, or the
  // agent would gain a tab that nobody handed over.
  const popup = async () => (await state()).tabs.find(({ title }) => title === 'user=Ada')
  await expect.poll(popup).toBeTruthy()
  expect(await popup()).not.toHaveProperty('groupId')

  const { threadId } = thread
  await host.client.post(`/api/threads/${threadId}/command`, { kind: 'delete', threadId })
  const free = async () => (await state()).tabs.filter(({ groupId }) => !groupId)
  await expect.poll(async () => (await own()).length).toBe(0)
  // A tab of the agent that had merely lost its group would show up in this list. The user's own
  // tab must outlive the thread, even though it was in the group.
  await expect.poll(async () => (await free()).map(({ title }) => title)).toEqual(['Hello Ada', 'user=Ada'])
})

// Emulation and zoom change how positions in the page relate to positions on screen. Only the
// `#attach` button opens the file chooser, so its answer proves that the click landed there.
it.each([
  ['while the user emulates a phone', 'browserSetDeviceEmulation', { emulation: PHONE }],
  ['on a page that the user has zoomed', 'browserSetZoomFactor', { zoomFactor: 1.5 }],
] as const)('clicks the right element %s', async (_name, procedure, look) => {
  const thread = await drive([open('/shop')])
  const tab = (await state()).tabs.at(-1)!
  await host.callAsWindow(procedure, { tabId: tab.tabId, ...look } as never)
  await thread.send(script(step('click', { element: '#attach' })))
  await thread.until('finished')
  expect(await thread.newest()).toMatch(/waits for a file/)
})

it('offers the browser only to threads in which it is switched on', async () => {
  const { answers } = await drive([step('list_tabs')], {})
  // The step is still attempted, and the agent itself reports that it has no such server.
  expect(answers[0]).toContain('I was given no MCP server "browser"')
})
