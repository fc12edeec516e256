import { setTimeout as wait } from 'node:timers/promises'
import * as z from 'zod'
import { type AgentTool, textBlock } from '../../agentTools/agentTool.ts'
import { quoteUntrusted } from '../../agentTools/quoteUntrusted.ts'
import { captureElement } from '../captureElement.ts'
import { capturePicture } from '../capturePicture.ts'
import { SELECTOR } from '../pickElement.ts'
import { type AgentBrowser, shortTab, type UsedPage } from './agentBrowser.ts'
import {
  ADD_STYLE,
  CHOOSE_OPTIONS,
  DESCRIBE,
  FOCUS,
  FRAME_ADDRESSES,
  IS_FOR_FILES,
  PARTS,
  PRESS_LABEL,
  READ_PART,
  READ_STATE,
  READ_STORAGE,
  STATES,
} from './elementScripts.ts'
import {
  type OutlinedFrame,
  type OutlineLine,
  type OutlineNode,
  outlinePage,
  printOutline,
} from './outlinePage.ts'
import {
  fillField,
  findElement,
  findElements,
  pressElement,
  pressKey,
  turnWheel,
  typeText,
} from './pageHands.ts'

/** `page` is untrusted text from the web page. */
export type ToolAnswer = { says?: string; page?: string; picture?: Buffer }

export type BrowserTool = {
  about: string
  shape: z.ZodRawShape
  /** Whether the tool only reads from the page, and changes nothing. */
  isReading?: boolean
  run(browser: AgentBrowser, input: never, gone: AbortSignal): Promise<ToolAnswer> | ToolAnswer
}

/** The longest time for which a tool may wait. Agents give up on a tool after a minute. */
const MOST_SECONDS = 50
const MOST_LETTERS = 25_000
const MOST_ELEMENTS = 30
const LOOK_MS = 100

const address = z.string().min(1).describe('A whole address, with http:// or https://.')
const element = z.string().min(1).describe('A reference of snapshot or find, such as e12, or a CSS selector.')
const share = z.number().min(0).max(1).optional()
const within = {
  x: share.describe(
    'Where in it, from 0 to 1: for maps, drawings and frames of other sites. Else the middle.',
  ),
  y: share,
}
const tab = z.string().optional().describe('As list_tabs calls it. Else the tab that you used last.')
const seconds = z.number().min(0).max(MOST_SECONDS)
const script = z.string().min(1)

type Input<Shape extends z.ZodRawShape> = z.infer<z.ZodObject<Shape>>

const define = <Shape extends z.ZodRawShape>(
  about: string,
  shape: Shape,
  run: (browser: AgentBrowser, input: Input<Shape>, gone: AbortSignal) => Promise<ToolAnswer> | ToolAnswer,
): BrowserTool => ({ about, shape, run })

const reading = (tool: BrowserTool): BrowserTool => ({ ...tool, isReading: true })

/**
 * Defines a tool that works on one page. If the page opens a dialog, which blocks the page, the tool returns
 * at once.
 */
const onPage = <Shape extends z.ZodRawShape>(
  about: string,
  shape: Shape,
  work: (used: UsedPage, input: Input<Shape>, browser: AgentBrowser) => Promise<ToolAnswer | void>,
): BrowserTool =>
  define(about, { ...shape, tab }, async (browser, input, gone) => {
    const used = await browser.use((input as { tab?: string }).tab)
    const before = questionOf(used)
    if (before) return before
    const isUsers = browser.wasUsedSinceLastCall(used)
    const ending = new AbortController()
    const signal = AbortSignal.any([ending.signal, gone, browser.closed])
    try {
      const { says, ...answer } = await Promise.race([
        work(used, input as Input<Shape>, browser).then((done) => done ?? whereIs(used)),
        whenAsked(used, signal),
      ])
      const notice = isUsers && 'The user has used this page since your last call. It may have changed.'
      const files = browser.takeOffers(used)
      const offer = files.length > 0 && 'The page offers a file, which waits until the user takes it.'
      return {
        ...answer,
        says: [notice, says, offer].filter(Boolean).join('\n'),
        ...(offer && {
          page: [answer.page, ...files.map((name) => `File: ${name}`)].filter(Boolean).join('\n'),
        }),
      }
    } finally {
      ending.abort()
      browser.wasUsedSinceLastCall(used)
    }
  })

/** Defines a tool that acts on a page, and then waits for the page to react. */
const acting = <Shape extends z.ZodRawShape>(
  about: string,
  shape: Shape,
  act: (used: UsedPage, input: Input<Shape>, browser: AgentBrowser) => Promise<unknown>,
): BrowserTool =>
  onPage(about, shape, async (used, input, browser) => {
    await act(used, input, browser)
    await browser.arrive(used)
  })

function whereIs({ tab: now, log }: UsedPage): ToolAnswer {
  const { tabId, url, title } = now()
  const status = log.status && log.status >= 400 ? ` The server answered ${log.status}.` : ''
  return { says: `Done. Tab ${shortTab(tabId)} shows:${status}`, page: `${title}\n${url}` }
}

function questionOf({ page }: UsedPage): ToolAnswer | undefined {
  const question = page.question()
  if (!question) return undefined
  if (question.kind === 'sign-in')
    return {
      says: 'The site asks for a password. Only the user can answer that, in the browser. You can refuse it with dialog.',
    }
  if (question.kind === 'files')
    return {
      says: `The page waits for ${question.isMultiple ? 'files' : 'a file'}. Answer with dialog: its text names one of your working folder on each line. Or refuse it.`,
    }
  return {
    says: `The page stands still until you answer its ${question.kind} with dialog:`,
    page: question.message,
  }
}

async function whenAsked(used: UsedPage, signal: AbortSignal): Promise<ToolAnswer> {
  const limit = Date.now() + (MOST_SECONDS + 5) * 1000
  for (;;) {
    await wait(LOOK_MS, undefined, { signal })
    const asked = questionOf(used)
    if (asked) return asked
    if (Date.now() > limit) throw new Error('The page does not answer.')
  }
}

async function waitUntil(
  limit: number | undefined,
  isSo: () => Promise<boolean>,
): Promise<ToolAnswer | void> {
  const end = Date.now() + (limit ?? 10) * 1000
  // The check throws while the page switches to another document. Count that as not fulfilled yet.
  while (!(await isSo().catch(() => false))) {
    if (Date.now() > end) throw new Error('That did not happen in time.')
    await wait(LOOK_MS)
  }
}

type FrameTree = { frame: { id: string; url: string }; childFrames?: FrameTree[] }

async function readFrames({ page }: UsedPage): Promise<FrameTree> {
  return (await page.target.send<{ frameTree: FrameTree }>('Page.getFrameTree')).frameTree
}

/** Reads the whole page, or one element with its contents. */
async function readOutline(used: UsedPage, element?: number): Promise<OutlineLine[]> {
  const { target } = used.page
  const read = async ({ frame: { id: frameId }, childFrames = [] }: FrameTree): Promise<OutlinedFrame> => {
    // A frame may be removed while it is read, so leave it empty then.
    const [{ nodes }, ...inner] = await Promise.all([
      target
        .send<{ nodes: OutlineNode[] }>('Accessibility.getFullAXTree', { frameId })
        .catch(() => ({ nodes: [] })),
      ...childFrames.map(async (child): Promise<[number, OutlinedFrame]> => {
        const owner = target.send<{ backendNodeId: number }>('DOM.getFrameOwner', { frameId: child.frame.id })
        const [{ backendNodeId }, outlined] = await Promise.all([
          owner.catch(() => ({ backendNodeId: 0 })),
          read(child),
        ])
        return [backendNodeId, outlined]
      }),
    ])
    return { nodes, inner: new Map(inner) }
  }
  return outlinePage(await read(await readFrames(used)), element)
}

function requireScripts({ settings }: AgentBrowser): void {
  if (!settings.allowEval)
    throw new Error(
      'The user does not let agents run scripts in pages. They can change that in the settings of a desktop window, under Browser.',
    )
}

function requireData({ settings }: AgentBrowser): void {
  if (!settings.allowDataAccess)
    throw new Error(
      'The user does not let agents read the data of pages. They can change that in the settings of a desktop window, under Browser.',
    )
}

type Evaluated = {
  result: { type: string; value?: unknown; description?: string }
  exceptionDetails?: { text: string; exception?: { description?: string } }
}

/** Runs the expression in the page's own JavaScript context, where its scripts' variables are visible. */
async function evaluate({ page }: UsedPage, expression: string): Promise<{ text: string; value: unknown }> {
  const { result, exceptionDetails } = await page.target.send<Evaluated>('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    replMode: true,
  })
  if (exceptionDetails)
    return {
      text: `It threw: ${exceptionDetails.exception?.description ?? exceptionDetails.text}`,
      value: undefined,
    }
  return {
    text: JSON.stringify(result.value, null, 2) ?? result.description ?? result.type,
    value: result.value,
  }
}

const describeTabs = (browser: AgentBrowser): ToolAnswer => {
  const own = browser.tabs()
  const others = browser.usersTabCount
  return {
    says: [
      own.length ? 'Your tabs:' : 'You have no tab yet.',
      others > 0 &&
        `${others} more belong to the user or to other conversations and are closed to you. The user can hand you one by dragging it beside yours.`,
    ]
      .filter(Boolean)
      .join('\n'),
    ...(own.length && {
      page: own
        .map(
          ({ tabId, title, url }) =>
            `${shortTab(tabId)}${tabId === browser.current ? ' (current)' : ''} ${title} ${url}`,
        )
        .join('\n'),
    }),
  }
}

async function openTab(browser: AgentBrowser, url: string | undefined, show = false): Promise<ToolAnswer> {
  await browser.open(url, show)
  const used = await browser.use(undefined)
  await browser.arrive(used)
  return questionOf(used) ?? whereIs(used)
}

const show = z
  .boolean()
  .optional()
  .describe('Brings it before the eyes of the user, who may be busy elsewhere.')

/** The tools by name, in the same order as in `BUILT_IN_MCP_TOOLS`. */
export const BROWSER_TOOLS: Readonly<Record<string, BrowserTool>> = {
  api: reading(
    define('Lists the steps that perform takes, with their inputs.', {}, (browser) => ({
      says: describeSteps(browser),
    })),
  ),
  perform: define(
    'Does several steps one after the other, and stops at the first that fails. Quicker than one call for each.',
    {
      steps: z
        .array(z.looseObject({ tool: z.string() }))
        .min(1)
        .max(30)
        .describe(
          'Such as [{"tool": "fill", "element": "#name", "text": "Ada"}, {"tool": "press", "key": "Enter"}].',
        ),
    },
    performSteps,
  ),
  enable: define('Takes the browser up again after disable.', {}, (browser) => {
    browser.pause(false)
    return describeTabs(browser)
  }),
  disable: define('Gives the browser back to the user. Your tabs stay as they are.', {}, (browser) => {
    browser.pause(true)
    return { says: 'Done.' }
  }),
  list_tabs: reading(define('Lists your tabs.', {}, describeTabs)),
  new_tab: define('Opens a new tab.', { url: address.optional(), show }, (browser, input) =>
    openTab(browser, input.url, input.show),
  ),
  open: define(
    'Opens an address in your tab, or in a new one if you have none. The user sees the page and can use it at any time.',
    { url: address, show },
    async (browser, input, gone) => {
      if (!browser.current) return openTab(browser, input.url, input.show)
      if (input.show) browser.show(browser.current)
      return BROWSER_TOOLS.navigate!.run(browser, { url: input.url } as never, gone)
    },
  ),
  activate_tab: define(
    'Brings a tab before the eyes of the user, who may be busy elsewhere. You can use your tabs without that.',
    { tab },
    (browser, input) => {
      const { tabId } = browser.find(input.tab)
      browser.show(tabId)
      return { says: 'Done.' }
    },
  ),
  close_tab: define('Closes one of your tabs.', { tab }, (browser, input) => {
    browser.closeTab(browser.find(input.tab).tabId)
    return { says: 'Done.' }
  }),
  navigate: acting('Goes to another address in a tab.', { url: address }, ({ tab: now }, { url }, browser) =>
    browser.navigate(now().tabId, url),
  ),
  back: acting('Goes back to the last page.', {}, ({ page }) => page.back()),
  forward: acting('Goes forward again.', {}, ({ page }) => page.forward()),
  reload: acting('Loads the page again, past the cache.', {}, ({ page }) => page.reload(true)),
  get_url: reading(
    onPage('Tells the address of the page.', {}, async ({ tab: now }) => ({ page: now().url })),
  ),
  get_title: reading(
    onPage('Tells the title of the page.', {}, async ({ tab: now }) => ({ page: now().title })),
  ),
  screenshot: reading(
    onPage(
      'Takes a picture of what can be seen of the page, of all of it, or of one element.',
      { element: element.optional(), whole_page: z.boolean().optional() },
      async (used, input) => ({ picture: await takePicture(used, input) }),
    ),
  ),
  query: reading(
    onPage(
      'Lists the elements that a CSS selector fits.',
      { selector: z.string().min(1) },
      async (used, input) => {
        const found = await findElements(used, input.selector, MOST_ELEMENTS)
        if (found.length === 0) return { says: 'Nothing fits.' }
        const lines = await Promise.all(
          found.map(async (id) => `[e${id}] ${await used.page.callOn<string>(id, DESCRIBE)}`),
        )
        return { page: lines.join('\n') }
      },
    ),
  ),
  wait_for: reading(
    onPage(
      'Waits until an element can be seen, or no more.',
      { element, gone: z.boolean().optional(), seconds: seconds.optional() },
      (used, input) =>
        waitUntil(input.seconds, async () => {
          const isSeen = await findElement(used, input.element)
            .then((id) => used.page.callOn<boolean>(id, READ_STATE, 'visible'))
            .catch(() => false)
          return isSeen !== (input.gone ?? false)
        }),
    ),
  ),
  click: acting('Presses an element.', { element, ...within }, async (used, input) =>
    pressElement(used, await findElement(used, input.element), 1, input),
  ),
  dblclick: acting('Presses an element twice.', { element, ...within }, async (used, input) =>
    pressElement(used, await findElement(used, input.element), 2, input),
  ),
  focus: acting('Gives an element the keyboard.', { element }, async (used, input) =>
    used.page.callOn(await findElement(used, input.element), FOCUS),
  ),
  type: acting(
    'Types a text key by key, after what a field holds. Mostly fill is better.',
    { text: z.string(), element: element.optional() },
    async (used, input) =>
      typeText(
        used,
        input.element === undefined ? undefined : await findElement(used, input.element),
        input.text,
      ),
  ),
  fill: acting(
    'Replaces what a field holds. One for files takes paths in your working folder, one a line.',
    { element, text: z.string() },
    async (used, { element: wanted, text }, browser) => {
      const id = await findElement(used, wanted)
      if (!(await used.page.callOn<boolean>(id, IS_FOR_FILES))) return fillField(used, id, text)
      const files = await browser.projectFiles(text)
      return used.page.target.send('DOM.setFileInputFiles', { files, backendNodeId: id })
    },
  ),
  check: acting('Ticks a box or picks a choice.', { element }, (used, input) =>
    setChecked(used, input.element, true),
  ),
  uncheck: acting('Takes the tick from a box.', { element }, (used, input) =>
    setChecked(used, input.element, false),
  ),
  select: acting(
    'Picks from a list of choices.',
    { element, options: z.array(z.string()).min(1).describe('By value or by what the user reads.') },
    async (used, input) => {
      const trouble = await used.page.callOn<string>(
        await findElement(used, input.element),
        CHOOSE_OPTIONS,
        input.options,
      )
      if (trouble) throw new Error(trouble)
    },
  ),
  eval: onPage(
    'Runs a script in the page and answers its value. Needs the permission of the user.',
    { script },
    async (used, input, browser) => {
      requireScripts(browser)
      return { page: cut((await evaluate(used, input.script)).text) }
    },
  ),
  snapshot: reading(
    onPage(
      'Tells what is on the page or in one element, as text, with a reference for each element. Use it before screenshot.',
      { element: element.optional() },
      async (used, input) => {
        const root = input.element === undefined ? undefined : await findElement(used, input.element)
        const lines = await readOutline(used, root)
        const { title, url } = used.tab()
        return { page: `${title}\n${url}\n\n${printOutline(lines, MOST_LETTERS)}` }
      },
    ),
  ),
  inspect: reading(
    onPage(
      'Tells an element apart: its selector, its HTML, its place and its styles.',
      { element },
      async (used, input) => {
        const id = await findElement(used, input.element)
        const parts = await Promise.all([
          used.page.callOn<string>(id, SELECTOR),
          ...(['box', 'styles', 'html'] as const).map((part) =>
            used.page.callOn<string>(id, READ_PART, part),
          ),
        ])
        return { page: cut(parts.join('\n\n')) }
      },
    ),
  ),
  get: reading(
    onPage(
      'Reads one thing of an element.',
      {
        element,
        part: z.enum(PARTS),
        name: z.string().optional().describe('Of the attribute, or of the styles.'),
      },
      async (used, { element: wanted, part, name }) => {
        const value = await used.page.callOn<string | null>(
          await findElement(used, wanted),
          READ_PART,
          part,
          name,
        )
        return value === null ? { says: 'Passwords are closed to you.' } : { page: cut(value) }
      },
    ),
  ),
  is: reading(
    onPage('Tells whether an element is so.', { element, state: z.enum(STATES) }, async (used, input) => ({
      says: String(
        await used.page.callOn<boolean>(await findElement(used, input.element), READ_STATE, input.state),
      ),
    })),
  ),
  find: reading(
    onPage(
      'Finds elements by what the user reads or by their role.',
      {
        text: z.string().optional(),
        role: z.string().optional().describe('Such as button, link, textbox, heading.'),
      },
      async (used, { text = '', role }) => {
        const lines = await readOutline(used)
        const found = lines.filter(
          (line) =>
            line.element !== undefined &&
            line.name.toLowerCase().includes(text.toLowerCase()) &&
            (role === undefined || line.role.toLowerCase() === role.toLowerCase()),
        )
        if (found.length === 0) return { says: 'Nothing fits.' }
        return {
          page: found
            .slice(0, MOST_ELEMENTS)
            .map((line) => line.text)
            .join('\n'),
        }
      },
    ),
  ),
  hover: acting('Holds the pointer over an element.', { element, ...within }, async (used, input) =>
    pressElement(used, await findElement(used, input.element), 0, input),
  ),
  press: acting(
    'Presses a key or a chord.',
    {
      key: z.string().min(1).describe('Such as Enter, ArrowDown or Control+A.'),
      element: element.optional(),
    },
    async (used, input) =>
      pressKey(
        used,
        input.element === undefined ? undefined : await findElement(used, input.element),
        input.key,
      ),
  ),
  wait: reading(
    onPage('Waits.', { seconds }, async (_used, input) => {
      await wait(input.seconds * 1000)
    }),
  ),
  scroll: acting(
    'Scrolls to an element, or by so many pixels.',
    { element: element.optional(), down: z.number().optional(), right: z.number().optional() },
    async (used, { element: wanted, down = 0, right = 0 }) => {
      if (wanted === undefined) return turnWheel(used, right, down)
      const id = await findElement(used, wanted)
      await used.page.callOn(id, 'function () { this.scrollIntoView({ block: "center" }) }')
    },
  ),
  wait_for_url: reading(
    onPage(
      'Waits until the address has this in it.',
      { url: z.string().min(1), seconds: seconds.optional() },
      (used, input) => waitUntil(input.seconds, async () => used.tab().url.includes(input.url)),
    ),
  ),
  wait_for_text: reading(
    onPage(
      'Waits until the page shows this text.',
      { text: z.string().min(1), seconds: seconds.optional() },
      (used, input) =>
        waitUntil(input.seconds, () =>
          used.page.call<boolean>('(text) => document.body.innerText.includes(text)', input.text),
        ),
    ),
  ),
  wait_for_js: onPage(
    'Waits until a script answers something true. Needs the permission of the user.',
    { script, seconds: seconds.optional() },
    async (used, input, browser) => {
      requireScripts(browser)
      return waitUntil(input.seconds, async () => Boolean((await evaluate(used, input.script)).value))
    },
  ),
  console: reading(
    onPage('Tells what the page wrote to its console, with its errors.', {}, async ({ log }) =>
      listed(log.console.map(({ level, text }) => `${level}: ${text}`)),
    ),
  ),
  requests: reading(
    onPage(
      'Lists what the page has asked of the net.',
      { only: z.string().optional().describe('A part of the addresses.') },
      async ({ log }, { only = '' }) =>
        listed(
          [...log.requests.values()]
            .filter(({ url }) => url.includes(only))
            .map(
              ({ method, url, type, status, failure }) =>
                `${failure ?? status ?? '…'} ${method} ${url} ${type}`,
            ),
        ),
    ),
  ),
  cookies: reading(
    onPage(
      'Reads the cookies of the page. Needs the permission of the user.',
      {},
      async ({ page, tab: now }, _input, browser) => {
        requireData(browser)
        type Cookies = { cookies: { name: string; value: string; domain: string; path: string }[] }
        const { cookies } = await page.target.send<Cookies>('Network.getCookies', { urls: [now().url] })
        return listed(cookies.map(({ name, value, domain, path }) => `${name}=${value} (${domain}${path})`))
      },
    ),
  ),
  storage: reading(
    onPage(
      'Reads what the page has stored. Needs the permission of the user.',
      { kind: z.enum(['local', 'session']).optional() },
      async ({ page }, { kind = 'local' }, browser) => {
        requireData(browser)
        return { page: cut(await page.call<string>(READ_STORAGE, kind)) }
      },
    ),
  ),
  dialog: define(
    'Answers the alert, confirm, prompt or choice of files for which a page stands still.',
    {
      accept: z.boolean(),
      text: z.string().optional().describe('For a prompt, or the paths of files.'),
      tab,
    },
    async (browser, { accept, text, tab: wanted }) => {
      const used = await browser.use(wanted)
      const question = used.page.question()
      if (!question) return { says: 'The page asks nothing.' }
      if (question.kind === 'sign-in' && accept) return questionOf(used)!
      used.page.answer({
        isAccepted: accept,
        ...(text !== undefined && { text }),
        ...(accept && question.kind === 'files' && { paths: await browser.projectFiles(text ?? '') }),
      })
      await browser.arrive(used)
      return questionOf(used) ?? whereIs(used)
    },
  ),
  frames: reading(
    onPage(
      'Lists the frames of the page. What those of the same site hold is in snapshot.',
      {},
      async (used) => {
        const all = ({ frame, childFrames = [] }: FrameTree): string[] => [
          frame.url,
          ...childFrames.flatMap(all),
        ]
        const open = all(await readFrames(used))
        const shown = await used.page.call<string[]>(FRAME_ADDRESSES)
        return listed([
          ...open,
          ...shown.filter((url) => !open.includes(url)).map((url) => `${url} (another site's)`),
        ])
      },
    ),
  ),
  addscript: acting(
    'Adds a script to the page. Needs the permission of the user.',
    { script: script.optional(), url: address.optional() },
    async (used, input, browser) => {
      requireScripts(browser)
      const source = input.url ? `import(${JSON.stringify(input.url)})` : (input.script ?? '')
      const { text } = await evaluate(used, source)
      if (text.startsWith('It threw')) throw new Error('The script failed. See console.')
    },
  ),
  addstyle: acting(
    'Adds a style sheet to the page, until it is loaded again.',
    { css: z.string().optional(), url: address.optional() },
    ({ page }, input) => page.call(ADD_STYLE, input.css ?? '', input.url ?? ''),
  ),
}

const cut = (text: string) => (text.length > MOST_LETTERS ? `${text.slice(0, MOST_LETTERS)}\n(cut)` : text)

const listed = (lines: readonly string[]): ToolAnswer =>
  lines.length ? { page: cut(lines.join('\n')) } : { says: 'There is nothing.' }

async function setChecked(used: UsedPage, name: string, isWanted: boolean): Promise<void> {
  const id = await findElement(used, name)
  const isChecked = () => used.page.callOn<boolean>(id, READ_STATE, 'checked')
  if ((await isChecked()) === isWanted) return
  // Custom switches often hide the real checkbox. Click its label then.
  if (!(await used.page.callOn<boolean>(id, PRESS_LABEL))) await pressElement(used, id, 1)
  if ((await isChecked()) !== isWanted) throw new Error('It did not change.')
}

async function takePicture(
  used: UsedPage,
  {
    element: wanted,
    whole_page: isWhole,
  }: { element?: string | undefined; whole_page?: boolean | undefined },
): Promise<Buffer> {
  const { target, stream } = used.page
  const format = { format: 'jpeg', quality: 80 }
  if (wanted === undefined && !isWhole) return capturePicture(target, format)
  if (wanted !== undefined) return captureElement(used.page, await findElement(used, wanted), format)
  type Layout = { cssContentSize: { x: number; y: number; width: number; height: number } }
  const { cssContentSize: clip } = await target.send<Layout>('Page.getLayoutMetrics')
  // Models can't read taller pictures.
  const height = Math.min(clip.height, 8000)
  return stream.pauseFor(() =>
    capturePicture(target, { ...format, captureBeyondViewport: true, clip: { ...clip, height, scale: 1 } }),
  )
}

const NO_STEPS = new Set(['api', 'perform'])

const describeSteps = (browser: AgentBrowser) =>
  Object.entries(BROWSER_TOOLS)
    .filter(([name]) => !NO_STEPS.has(name) && !browser.isDisabled(name))
    .map(([name, { about, shape }]) => {
      const inputs = Object.entries(shape).map(([key, type]) =>
        (type as z.ZodType).safeParse(undefined).success ? `${key}?` : key,
      )
      return `${name}(${inputs.join(', ')}): ${about}`
    })
    .join('\n')

async function performSteps(
  browser: AgentBrowser,
  { steps }: { steps: { tool: string }[] },
  gone: AbortSignal,
): Promise<ToolAnswer> {
  const says: string[] = []
  const page: string[] = []
  let picture: Buffer | undefined
  for (const [index, { tool: name, ...input }] of steps.entries()) {
    const isStep = Object.hasOwn(BROWSER_TOOLS, name) && !NO_STEPS.has(name) && !browser.isDisabled(name)
    const tool = isStep ? BROWSER_TOOLS[name] : undefined
    if (!tool) throw new Error(`Step ${index + 1}: there is no step "${name}". See api.`)
    try {
      const answer = await tool.run(browser, z.object(tool.shape).parse(input) as never, gone)
      if (answer.says) says.push(`${index + 1}. ${name}: ${answer.says}`)
      if (answer.page) page.push(`${index + 1}. ${name}: ${answer.page}`)
      picture = answer.picture ?? picture
    } catch (error) {
      const reason = error instanceof z.ZodError ? z.prettifyError(error) : (error as Error).message
      throw new Error(`Step ${index + 1} (${name}) failed, and those after it were not done. ${reason}`)
    }
  }
  return { says: says.join('\n'), page: page.join('\n'), ...(picture && { picture }) }
}

export function browserTools(
  _host: unknown,
  browser: AgentBrowser | undefined,
  gone: AbortSignal,
): AgentTool[] {
  const call = async (name: string, input: never) => {
    if (!browser) throw new Error('This conversation has not begun yet.')
    if (name !== 'enable') browser.requireEnabled()
    browser.note(name, 'running')
    try {
      const { says, page, picture } = await BROWSER_TOOLS[name]!.run(browser, input, gone)
      browser.note(name, 'done')
      return [
        ...(says ? [textBlock(says)] : []),
        ...(page ? [textBlock(quoteUntrusted(page, 'web page'))] : []),
        ...(picture
          ? [{ type: 'image' as const, data: picture.toString('base64'), mimeType: 'image/jpeg' }]
          : []),
      ]
    } catch (error) {
      browser.note(name, 'error')
      throw error
    }
  }
  return Object.entries(BROWSER_TOOLS).map(([name, { about, shape, isReading = false }]) => ({
    name,
    description: about,
    shape,
    isReading,
    call: (input: never) => call(name, input),
  }))
}
