import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Locator, Page, Request } from 'playwright-core'

export type Setting = 'desktop' | 'browser' | 'tablet' | 'phone'
export type Appearance = 'light' | 'dark'

/** A start on a busy machine takes far longer than any later step. */
export const SLOWEST_START_MS = 90_000

/** One window of the product. Steps that many tests take stand here, so that a changed screen is followed once. */
export type AppWindow = ReturnType<typeof appWindow>

export function appWindow(page: Page, setting: Setting) {
  const settle = watchLoading(page)
  const byFinger = setting === 'phone' || setting === 'tablet'
  const press = (target: Locator, options?: { timeout: number }) =>
    byFinger ? target.tap(options) : target.click(options)

  async function ready() {
    const crash = page.locator('[data-renderer-crash-screen]')
    await page
      .locator('html[data-content-ready]')
      .or(crash)
      .first()
      .waitFor({ state: 'attached', timeout: SLOWEST_START_MS })
    if (await crash.count()) throw new Error('The window crashed while it started.')
    // For some seconds the window goes on to load the code of screens that nobody has asked for yet.
    await settle({ code: false })
  }

  /** Gives the prompt's editor the focus. On a phone a thread's composer is folded until it is tapped. */
  async function enterComposer() {
    const editor = page.getByRole('textbox', { name: 'Message' }).filter({ visible: true }).first()
    await editor.waitFor()
    const cover = page.getByRole('button', { name: 'Write a message' })
    const enter = async (options?: { timeout: number }) =>
      press((await cover.isVisible()) ? cover : editor, options)
    // While a phone's page changes, the editor may still be that of the list, and the cover not there yet.
    await enter({ timeout: 2000 }).catch(() => enter())
    await editor.and(page.locator(':focus')).waitFor()
    return editor
  }

  return {
    page,
    setting,
    /** Nothing can be hovered over. */
    byFinger,
    /** Waits until the window shows its content rather than a loading screen. */
    ready,
    /**
     * Waits until nothing is being fetched and fonts are there, or with `code: false` whatever code is still on its
     * way. Never in place of waiting for an element.
     */
    settle,
    /** A finger on a phone or tablet, else the pointer. */
    press,

    async reload() {
      // Users of the desktop can't, so there a page that objects to closing would not come back either.
      if (setting === 'desktop') await page.evaluate('letsGo = true')
      await page.reload()
      await ready()
    },

    /** A finger that stays down, else the right button. */
    async openContextMenu(target: Locator) {
      if (!byFinger) return target.click({ button: 'right' })
      // By the page's own clock: a busy page would hear of the finger's end before it had noticed the time.
      await touch(page, target, () => page.evaluate(() => new Promise<void>((done) => setTimeout(done, 800))))
    },

    /** Draws a finger from the middle of the target, by so many pixels. */
    swipe: (target: Locator, by: { x?: number; y?: number }) =>
      touch(page, target, async (moveBy) => {
        for (let step = 1; step <= 10; step += 1)
          await moveBy(((by.x ?? 0) * step) / 10, ((by.y ?? 0) * step) / 10)
      }),

    /** From the list of threads, which must be in sight. */
    openThread: ({ title }: { title: string }) =>
      press(page.getByText(title, { exact: true }).filter({ visible: true }).first()),

    /** The new-thread view of a project, from the list of projects, which must be in sight. */
    async openDraft(projectName: string) {
      await press(page.getByRole('button', { name: /^New thread in / }).first())
      const switcher = page.getByRole('button', { name: 'Switch project' })
      if ((await switcher.innerText()) === projectName) return
      await press(switcher)
      const menu = page.getByRole('dialog', { name: 'Switch project' })
      await press(menu.getByText(projectName, { exact: true }))
      await menu.waitFor({ state: 'detached' })
      await switcher.getByText(projectName).waitFor()
    },

    enterComposer,

    /** Writes into the composer and sends. */
    async send(text: string) {
      await (await enterComposer()).fill(text)
      await press(page.getByRole('button', { name: 'Send', exact: true }))
    },

    /** Follows as long as the theme mode is `system`, which it is unless the test has set another. */
    async setAppearance(colorScheme: Appearance) {
      await page.emulateMedia({ colorScheme })
      await page.evaluate('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))')
    },

    async picture(path: string): Promise<string> {
      await settle()
      await mkdir(dirname(path), { recursive: true })
      await page.screenshot({ path, animations: 'disabled' })
      return path
    },
  }
}

/** Runs in the page before the client, whose listeners hear of its end in the order in which they came. */
export function obeyReload(): void {
  addEventListener('beforeunload', (event) => {
    if ('letsGo' in globalThis) Object.assign(event, { preventDefault: () => undefined })
  })
}

const QUIET_MS = 250
/** Streams and held answers never end. */
const LONGEST_SETTLING_MS = 4000

function watchLoading(page: Page): (awaited?: { code: boolean }) => Promise<void> {
  const open = new Set<Request>()
  const lastEnd = { code: 0, content: 0 }
  const kindOf = (request: Request) =>
    ['script', 'stylesheet'].includes(request.resourceType()) ? 'code' : 'content'
  const end = (request: Request) => {
    open.delete(request)
    lastEnd[kindOf(request)] = Date.now()
  }
  page.on('request', (request) => {
    if (request.isNavigationRequest() && request.frame() === page.mainFrame()) open.clear()
    open.add(request)
  })
  page.on('requestfinished', end).on('requestfailed', end)
  return async ({ code } = { code: true }) => {
    const deadline = Date.now() + LONGEST_SETTLING_MS
    const isLoading = () =>
      [...open].some((request) => code || kindOf(request) === 'content') ||
      Date.now() - Math.max(lastEnd.content, code ? lastEnd.code : 0) < QUIET_MS
    do await wait(50)
    while (isLoading() && Date.now() < deadline)
    await page.evaluate('document.fonts.ready.then(() => {})')
  }
}

/** Playwright only taps; held and moving fingers take the browser's own protocol. */
async function touch(
  page: Page,
  target: Locator,
  whileDown: (moveBy: (x: number, y: number) => Promise<unknown>) => Promise<void>,
): Promise<void> {
  await target.scrollIntoViewIfNeeded()
  const box = await target.boundingBox()
  if (!box) throw new Error(`${String(target)} is not on the screen.`)
  const at = (x: number, y: number) => [{ x: box.x + box.width / 2 + x, y: box.y + box.height / 2 + y }]
  const session = await page.context().newCDPSession(page)
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(0, 0) })
  await whileDown((x, y) =>
    session.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(x, y) }),
  )
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  await session.detach()
}
