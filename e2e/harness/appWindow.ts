import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Locator, Page, Request } from 'playwright-core'

export type WindowKind = 'desktop' | 'browser' | 'tablet' | 'phone'
export type Appearance = 'light' | 'dark'

/** The timeout for opening a window, which on a busy machine takes far longer than any later step. */
export const SLOWEST_START_MS = 90_000

/**
 * A window of the product, with the steps that many tests share. When a screen changes, only these steps have
 * to be adapted.
 */
export type AppWindow = ReturnType<typeof appWindow>

export function appWindow(page: Page, windowKind: WindowKind) {
  const settle = watchLoading(page)
  const byFinger = windowKind === 'phone' || windowKind === 'tablet'
  async function press(target: Locator, options?: { timeout: number }): Promise<void> {
    if (!byFinger) return target.click(options)
    // A sheet that still slides in could move another of its items under the finger.
    await target.evaluate(animationsEnd, undefined, options).catch(() => undefined)
    await target.tap(options)
  }

  async function ready() {
    const crash = page.locator('[data-renderer-crash-screen]')
    await page
      .locator('html[data-content-ready]')
      .or(crash)
      .first()
      .waitFor({ state: 'attached', timeout: SLOWEST_START_MS })
    if (await crash.count()) throw new Error('The window crashed while it started.')
    // The window keeps preloading the code of other screens for some seconds. Don't wait for that.
    await settle({ code: false })
  }

  /** Focuses the prompt editor. On a phone, a thread's composer is collapsed until it is tapped. */
  async function enterComposer() {
    const editor = page
      .getByRole('textbox', { name: 'Message', exact: true })
      .filter({ visible: true })
      .first()
    await editor.waitFor()
    const cover = page.getByRole('button', { name: 'Write a message' })
    const enter = async (options?: { timeout: number }) =>
      press((await cover.isVisible()) ? cover : editor, options)
    // Retry once: a phone that still switches pages may have shown the previous page's editor.
    await enter({ timeout: 2000 }).catch(() => enter())
    await editor.and(page.locator(':focus')).waitFor()
    return editor
  }

  return {
    page,
    windowKind,
    /** Whether the window is used by touch, where nothing can be hovered over. */
    byFinger,
    /** Waits until the window shows its content rather than a loading screen. */
    ready,
    /**
     * Waits until nothing is loading and fonts are ready. With `code: false`, scripts and styles may still be
     * loading. This doesn't replace waiting for an element.
     */
    settle,
    /** Taps on a phone or tablet, clicks elsewhere. */
    press,

    async reload() {
      // The client may prevent a desktop window from closing, which would block this reload, too. Setting
      // `letsGo` overrides that (see `obeyReload`).
      if (windowKind === 'desktop') await page.evaluate('letsGo = true')
      await page.reload()
      await ready()
    },

    /** Presses and holds on a phone or tablet, right-clicks elsewhere. */
    async openContextMenu(target: Locator) {
      if (!byFinger) return target.click({ button: 'right' })
      // Wait on the page's own timer: a busy page could otherwise handle the end of the
      // touch before its timer for long presses.
      await touch(page, target, () => page.evaluate(() => new Promise<void>((done) => setTimeout(done, 800))))
    },

    /** Drags a finger from the middle of the target, by this many pixels. */
    swipe: (target: Locator, by: { x?: number; y?: number }) =>
      touch(page, target, async (moveBy) => {
        for (let step = 1; step <= 10; step += 1)
          await moveBy(((by.x ?? 0) * step) / 10, ((by.y ?? 0) * step) / 10)
      }),

    /** Opens a thread from the list of threads, which must be visible. */
    async openThread({ title }: { title: string }) {
      await press(page.getByText(title, { exact: true }).filter({ visible: true }).first())
      // The page keeps the pane of the thread that was left, but hides it. If Playwright had found a button there, it
      // would wait for that one forever.
      await page.getByRole('heading', { name: title, exact: true }).first().waitFor()
    },

    /** Opens the new-thread view of a project. The list of projects must be visible. */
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

    /** Switches between the system's light and dark mode, which the product follows by default in tests. */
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

/**
 * Runs in the page. Lets tests reload a desktop window even if the client prevents it from closing. Must run
 * before the client's code, because `beforeunload` listeners are called in the order of their registration.
 */
export function obeyReload(): void {
  addEventListener('beforeunload', (event) => {
    if ('letsGo' in globalThis) Object.assign(event, { preventDefault: () => undefined })
  })
}

const QUIET_MS = 250
/** The longest wait for a page's open requests. Streams and long polls never end. */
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

/** Playwright can only tap. Long presses and swipes need the DevTools protocol. */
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

/** Runs in the page. Waits for the animations of this element and those around it, but at most a second. */
function animationsEnd(element: Element): Promise<unknown> {
  const ends = document.getAnimations().flatMap(({ effect, finished }) => {
    const isAround = effect instanceof KeyframeEffect && effect.target?.contains(element)
    return isAround && effect.getComputedTiming().endTime !== Infinity ? finished.catch(() => undefined) : []
  })
  return Promise.race([Promise.all(ends), new Promise((resolve) => setTimeout(resolve, 1000))])
}
