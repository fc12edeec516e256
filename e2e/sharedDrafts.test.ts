import type { Request } from 'playwright-core'
import { expect } from 'vitest'
import { appWindow, type AppWindow } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'

/* Two tabs share a draft, and one is killed at each stage of sending. No text may get lost or sent twice. */

const SENDS = /\/api\/threads\/(?:start|[^/]+\/(?:send|command))$/
const UPLOADS = /\/api\/files\/attachment/
/** The host answers 404 to requests for a thread whose first message it never got. */
const KILLED = { expectedErrors: [/The browser lost the page/, /status of 404/] }

const editorOf = ({ page }: AppWindow) => page.getByRole('textbox', { name: 'Message', exact: true })
const expectText = (window: AppWindow, text: string) =>
  expect.poll(async () => (await editorOf(window).innerText()).trim()).toBe(text)
const noticeOf = ({ page }: AppWindow) => page.getByRole('status').filter({ hasText: "wasn't sent" })

/** Returns the prompt in a request, if any. Requests that create a thread have it in `firstMessage`. */
function promptOf(request: Request): string | undefined {
  const { prompt, firstMessage } = request.postDataJSON() as {
    prompt?: string
    firstMessage?: { prompt: string }
  }
  return prompt ?? firstMessage?.prompt
}

async function twoTabs(app: App, open: (window: AppWindow) => Promise<unknown>) {
  const context = app.page.context()
  /** The prompts that the host has accepted. */
  const arrived: string[] = []
  context.on('response', (response) => {
    const prompt = SENDS.test(response.url()) && response.ok() && promptOf(response.request())
    if (prompt) arrived.push(prompt)
  })
  await open(app)

  async function writeInAnother(text: string) {
    const other = appWindow(await context.newPage(), 'browser')
    await other.page.goto(app.page.url())
    await other.ready()
    await open(other)
    await editorOf(other).fill(text)
    await expectText(app, text)
    return other
  }

  /**
   * Presses Enter, and kills the tab during its next request to this address: before the host gets the
   * request, or before the tab gets the answer.
   */
  async function sendAndKill({ page }: AppWindow, address: RegExp, moment: 'undelivered' | 'unanswered') {
    const held = new Promise<void>((resolve) => {
      void page.route(address, async (route) => {
        const prompt = address === SENDS ? promptOf(route.request()) : ''
        if (prompt === undefined) return route.continue()
        if (moment === 'unanswered' && (await route.fetch()).ok()) arrived.push(prompt)
        resolve()
      })
    })
    await page.getByRole('textbox', { name: 'Message', exact: true }).press('Enter')
    await held
    const session = await context.newCDPSession(page)
    const crashed = page.waitForEvent('crash')
    session.send('Page.crash').catch(() => undefined) // A crashed page can't answer.
    await crashed
    await page.close()
    // The user returns to the remaining tab.
    await app.page.evaluate(() => dispatchEvent(new Event('focus')))
  }
  return { arrived, writeInAnother, sendAndKill }
}

async function pastePicture(window: AppWindow): Promise<void> {
  await editorOf(window).evaluate(async (editor) => {
    const canvas = new OffscreenCanvas(8, 8)
    canvas.getContext('2d')
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
}

journey('starts each thread only once, even if a second tab is killed while sending', KILLED, async (app) => {
  const { page } = app
  const open = (window: AppWindow) => window.openDraft('bakery')
  const { arrived, writeInAnother, sendAndKill } = await twoTabs(app, open)

  await sendAndKill(await writeInAnother('Knead'), SENDS, 'unanswered')
  await expectText(app, '')

  const uploading = await writeInAnother('settings')
  await pastePicture(uploading)
  await page.locator('.quorvane-attachment-bar img').waitFor()
  await sendAndKill(uploading, UPLOADS, 'undelivered')
  await editorOf(app).press('Enter')
  await page.getByText(/Attachments: (?!none)/).waitFor()
  await open(app)
  await expectText(app, '')

  await sendAndKill(await writeInAnother('Bake'), SENDS, 'undelivered')
  await expectText(app, 'Bake')
  await app.reload()
  await open(app)
  await expectText(app, 'Bake')
  expect(await noticeOf(app).count()).toBe(0)
  await editorOf(app).press('Enter')
  await expect.poll(() => arrived).toEqual(['Knead', 'settings', 'Bake'])
})

journey(
  'sends each message of a thread only once, even if a second tab is killed while sending',
  { ...KILLED, live: true },
  async (app) => {
    const open = (window: AppWindow) => window.openThread(app.world.threads.idle)
    const { arrived, writeInAnother, sendAndKill } = await twoTabs(app, open)

    const other = await writeInAnother('Sift')
    await editorOf(app).press('Enter')
    await expectText(other, '')
    await expect.poll(() => arrived).toEqual(['Sift'])

    await app.page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    await editorOf(other).fill('Rest')
    await sendAndKill(other, SENDS, 'undelivered')
    await app.reload()
    await open(app)
    // If the tab was killed before it had cleared the draft, the text is still in the composer. Otherwise, a
    // notice offers to restore the text.
    const restore = noticeOf(app).getByRole('button', { name: 'Restore' })
    await restore.or(editorOf(app).getByText('Rest')).first().waitFor()
    if (await restore.isVisible()) await app.press(restore)
    await expectText(app, 'Rest')
    await editorOf(app).press('Enter')
    await expect.poll(() => arrived).toEqual(['Sift', 'Rest'])

    await app.page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    await sendAndKill(await writeInAnother('Fold'), SENDS, 'unanswered')
    await app.reload()
    await app.page.locator('[data-user-message]', { hasText: 'Fold' }).waitFor()
    await expectText(app, '')
    await app.page.getByRole('status').filter({ hasText: "It isn't known" }).waitFor({ state: 'detached' })
    expect(await noticeOf(app).count()).toBe(0)
    expect(arrived).toEqual(['Sift', 'Rest', 'Fold'])
  },
)
