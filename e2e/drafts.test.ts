import { SCROLLER } from './harness/conversationView.ts'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import type { Thread } from '../renderer/contracts/records/threads/thread.ts'
import { journey } from './harness/journey.ts'
import type { App } from './harness/withApp.ts'
import { offerAdapterOfClaude } from './world/agentRegistry.ts'
import { installStandInAgent } from './world/standInAgent.ts'
import { hoverAndClick } from './steps/hoverUntil.ts'
import { addOnScreenKeyboard, keyboardOn } from './steps/onScreenKeyboard.ts'
import { picker } from './steps/picker.ts'

const editorOf = ({ page }: Pick<App, 'page'>) => page.getByRole('textbox', { name: 'Message', exact: true })

async function choose(
  { page, press }: Pick<App, 'page' | 'press'>,
  control: string,
  option: RegExp,
): Promise<void> {
  await press(picker(page, control))
  const menu = page.getByRole('dialog')
  await press(
    menu
      .getByRole('option', { name: option })
      .or(menu.getByRole('button', { name: option }))
      .first(),
  )
  await menu.waitFor({ state: 'detached' })
}

/** Returns a function that reads the threads started since this call. */
async function watchNewThreads({ world }: App): Promise<() => Promise<Thread[]>> {
  const list = async () => (await world.client.get<{ threads: Thread[] }>('/api/snapshot')).threads
  const known = new Set((await list()).map(({ id }) => id))
  return async () => (await list()).filter(({ id }) => !known.has(id))
}

journey(
  "keeps a draft's prompt and settings over a reload, and sends them to the agent",
  { on: ['desktop', 'phone'] },
  async (app) => {
    const { page } = app
    const started = await watchNewThreads(app)
    await app.openDraft('bakery')
    await choose(app, 'Model', /^Quick/)
    await choose(app, 'Effort', /High/)
    await (await app.enterComposer()).fill('settings')
    await expect
      .poll(() => page.evaluate(() => JSON.stringify(Object.values(localStorage))))
      .toContain('\\"settings\\"')
    await app.reload()
    if (app.windowKind === 'phone')
      await app.press(page.getByRole('button', { name: 'New thread in bakery' }).last())
    await expect.poll(() => editorOf(app).innerText()).toBe('settings')
    await app.press(page.getByRole('button', { name: 'Send', exact: true }))
    await expect.poll(() => page.locator(SCROLLER).innerText()).toMatch(/quick[^]*high/i)
    expect(await started()).toHaveLength(1)
  },
)

journey(
  'the user can go on writing a prompt while the host is unreachable',
  { on: ['phone', 'browser'], loadsLate: false, expectedErrors: [/ERR_|WebSocket/] },
  async (app) => {
    await app.openDraft('bakery')
    const { keyboard } = app.page
    const send = app.page.getByRole('button', { name: 'Send', exact: true })
    await app.enterComposer()
    await keyboard.type('Half ')
    await app.restartHost(async () => {
      await expect.poll(() => send.isDisabled()).toBe(true)
      await keyboard.type('a prompt')
      if (app.windowKind !== 'phone') return
      await app.press(app.page.getByRole('button', { name: 'Close', exact: true }))
      const folded = app.page.getByRole('button', { name: 'New thread in bakery' })
      await app.press(folded.and(app.page.locator(':not([inert] *)')).last())
      await expect.poll(() => editorOf(app).innerText()).toBe('Half a prompt')
    })
    await app.press(send)
    await app.page.locator('[data-user-message]', { hasText: 'Half a prompt' }).waitFor()
  },
)

journey(
  'stays in the thread that the user opened while a new thread was being started',
  { on: ['phone', 'browser'] },
  async (app) => {
    const { page, press, world } = app
    const started = await watchNewThreads(app)
    let upload = () => {}
    const isUploading = new Promise<void>((resolve) => (upload = resolve))
    await page.route('**/api/files/attachment*', async (route) => {
      await isUploading
      await route.continue()
    })
    await app.openDraft('bakery')
    await (await app.enterComposer()).fill('What is this?')
    await press(page.getByRole('button', { name: 'Add to the message' }))
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      press(page.getByText('Attach files')),
    ])
    await chooser.setFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('Rye') })
    await page.getByText('notes.txt').waitFor()
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    if (app.windowKind === 'phone') await press(page.getByRole('button', { name: 'Close', exact: true }))
    await app.openThread(world.threads.starred)
    await page.getByText('It begins:').waitFor()
    await app.enterComposer()
    await page.keyboard.type('Half ')
    upload()
    await expect.poll(started).toHaveLength(1)
    await page.keyboard.type('a message')
    expect(await page.locator(':focus').innerText()).toBe('Half a message')
  },
)

journey(
  'starts threads in new worktrees, from a chosen branch or with the current changes',
  { on: ['browser'], prepare: offerAdapterOfClaude },
  async (app) => {
    const { page, world } = app
    const { bakery } = world.projects
    bakery.git('branch', 'rye', 'HEAD~1')
    bakery.write({ 'starter.txt': 'Feed me' })
    const started = await watchNewThreads(app)
    async function sendAndFindWorktree(count: number): Promise<string> {
      const before = (await started()).map(({ id }) => id)
      await app.send('Hello')
      await expect
        .poll(async () => (await started()).filter(({ worktreePath }) => worktreePath))
        .toHaveLength(count)
      return (await started()).find(({ id }) => !before.includes(id))?.worktreePath ?? ''
    }

    await app.openDraft('bakery')
    await choose(app, 'Where the thread works', /^New worktree(?! with)/)
    await app.press(picker(page, 'Branch'))
    await page.getByRole('combobox', { name: 'Search branches' }).fill('ry')
    await page.getByRole('option', { name: 'rye' }).waitFor()
    await page.keyboard.press('Enter')
    await (await app.enterComposer()).fill('Hello')
    await app.openThread(world.threads.inWorktree)
    await app.openDraft('bakery')
    const plain = await sendAndFindWorktree(1)
    expect(bakery.git('-C', plain, 'rev-parse', 'HEAD')).toBe(bakery.git('rev-parse', 'rye'))
    expect(existsSync(join(plain, 'starter.txt'))).toBe(false)

    await app.openDraft('bakery')
    await expect.poll(() => editorOf(app).innerText()).not.toContain('Hello')
    await choose(app, 'Where the thread works', /^New worktree with changes/)
    expect(readFileSync(join(await sendAndFindWorktree(2), 'starter.txt'), 'utf8')).toBe('Feed me')
  },
)

journey('the shortcut for a new thread works on every screen', { on: ['desktop'] }, async (app) => {
  const { page, world } = app
  const isWriting = () => editorOf(app).and(page.locator(':focus')).waitFor()
  await page.keyboard.press('Control+n')
  await isWriting()
  await page.getByRole('button', { name: 'Settings', exact: true }).focus()
  await page.keyboard.press('Control+n')
  await isWriting()

  await app.openThread(world.threads.finished)
  const settings = page.getByRole('searchbox', { name: 'Search settings' })
  await page.keyboard.press('Control+,')
  await settings.waitFor()
  await page.keyboard.press('Control+Shift+A')
  await page.keyboard.press('Control+n')
  await settings.waitFor({ state: 'detached' })
  await isWriting()
  await app.openThread(world.threads.finished)
})

journey(
  "all controls of a new thread can be reached while a phone's keyboard is open",
  { on: ['phone'] },
  async (app) => {
    const { page, press } = app
    await addOnScreenKeyboard(page)
    await press(page.getByRole('button', { name: /^New thread in / }))
    await keyboardOn(page).waitFor()
    await press(page.getByRole('button', { name: 'Switch project' }))
    await press(page.getByRole('dialog').getByText('handbook', { exact: true }))
    await press(editorOf(app))
    await keyboardOn(page).waitFor()
    await press(picker(page, 'Model'))
    // The search field opens the on-screen keyboard, which must close with the menu. The composer stays open.
    await press(page.getByRole('combobox', { name: 'Search models' }))
    await keyboardOn(page).waitFor()
    await press(page.getByRole('option', { name: /^Quick/ }))
    await keyboardOn(page).waitFor({ state: 'detached' })
    await press(editorOf(app))
    await page.keyboard.type('Sum up the chapters')
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    await page.locator('[data-user-message]', { hasText: 'Sum up the chapters' }).waitFor()
    await page.getByRole('banner').getByText('handbook', { exact: true }).waitFor()
  },
)

journey(
  "keeps the Send button above a tablet's on-screen keyboard, even with a long message",
  { on: ['tablet'], viewport: { width: 1133, height: 744 } },
  async (app) => {
    const { page, press } = app
    await addOnScreenKeyboard(page)
    await press(page.getByRole('button', { name: /^New thread in / }).first())
    await press(editorOf(app))
    await keyboardOn(page).waitFor()
    await page.keyboard.insertText('Sum up this chapter.\n'.repeat(40))
    const keyboardTop = await page.evaluate(() => visualViewport!.height)
    const send = page.getByRole('button', { name: 'Send', exact: true })
    const bottom = async () => {
      const box = await send.boundingBox()
      return box ? box.y + box.height : Infinity
    }
    await expect.poll(bottom).toBeLessThanOrEqual(keyboardTop)
  },
)

journey(
  "keeps the focus in the composer after sending with a tablet's external keyboard",
  { on: ['tablet'] },
  async (app) => {
    const { page, press } = app
    await app.openDraft('bakery')
    await press(editorOf(app))
    await page.keyboard.type('Paint the sign')
    await page.keyboard.press('Enter')
    await page.locator('[data-user-message]', { hasText: 'Paint the sign' }).waitFor()
    await editorOf(app).and(page.locator(':focus')).waitFor()
    await page.keyboard.type('in blue')
    await expect.poll(() => editorOf(app).innerText()).toBe('in blue')
  },
)

journey(
  'restores all text to the composer if a phone closed the page before the thread was created',
  { on: ['phone'], expectedErrors: [/ERR_|404/] },
  async (app) => {
    const { page } = app
    await app.openDraft('bakery')
    await page.route('**/api/threads/*/command', () => undefined)
    await app.send('Paint the sign')
    await page.locator('[data-user-message]', { hasText: 'Paint the sign' }).waitFor()
    await app.enterComposer()
    await page.keyboard.type('in blue')
    await app.reload()
    await expect.poll(() => editorOf(app).innerText()).toMatch(/^Paint the sign\s+in blue$/)
    expect(await page.locator('[data-user-message]').count()).toBe(0)
  },
)

journey(
  "lists a draft's attachments on its collapsed card, even after a reload",
  { on: ['phone'] },
  async ({ page, press, openDraft, reload }) => {
    await openDraft('bakery')
    await press(page.getByRole('button', { name: 'Add to the message' }))
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      press(page.getByText('Attach files')),
    ])
    await chooser.setFiles({ name: 'oven.txt', mimeType: 'text/plain', buffer: Buffer.from('Rye') })
    await page.getByRole('button', { name: 'Remove oven.txt' }).waitFor()
    await press(page.getByLabel('Close', { exact: true })) // Closes the composer, not the menu.
    const card = page.locator('.m-draft-collapsed-placeholder')
    await expect.poll(() => card.innerText()).toBe('oven.txt')
    await reload()
    await expect.poll(() => card.innerText()).toBe('oven.txt')
  },
)

journey(
  'returns the prompt to the composer if the host failed to create the thread',
  { on: ['browser'], expectedErrors: [/500|404/] },
  async (app) => {
    const { page } = app
    await app.openDraft('bakery')
    await page.route('**/api/threads/*/command', (route) => route.fulfill({ status: 500, body: '{}' }))
    await app.send('Paint the sign')
    await expect.poll(() => editorOf(app).innerText()).toBe('Paint the sign')
    expect(await page.locator('[data-user-message]').count()).toBe(0)
  },
)

journey(
  'creates, pins and deletes a branch in the picker',
  { on: ['browser'], expectedErrors: [/422/] },
  async (app) => {
    const { page, press, world } = app
    const { tides } = world.projects
    const main = tides.git('branch', '--show-current').trim()
    const branch = picker(page, 'Branch')
    await app.openDraft('tides')
    await press(branch)
    await page.getByRole('combobox', { name: 'Search branches' }).fill('neap')
    await press(page.getByRole('button', { name: 'Create branch' }))
    await expect.poll(() => page.getByPlaceholder('Name of the new branch').inputValue()).toBe('neap')
    // A name that Git refuses stays in the field, so that the user can correct it.
    await page.keyboard.press('Control+A')
    await page.keyboard.type(`${main}\n`)
    await page.getByText(`'${main}' already exists`).waitFor()
    await page.keyboard.press('Control+A')
    await page.keyboard.type('ebb\n')
    await expect.poll(() => branch.innerText()).toBe('ebb')
    await choose(app, 'Branch', new RegExp(`^${main}$`))
    await expect.poll(() => branch.innerText()).toBe(main)

    const pressInRow = (name: string) =>
      hoverAndClick(page.getByRole('option', { name: 'ebb' }), page.getByRole('button', { name }))
    await press(branch)
    await pressInRow('Pin ebb')
    await expect.poll(() => page.getByRole('option').first().innerText()).toBe('ebb')
    await pressInRow('Delete ebb')
    await press(page.getByRole('button', { name: 'Delete branch' }))
    await expect.poll(() => tides.git('branch', '--list', 'ebb')).toBe('')
  },
)

journey(
  'starts a thread from the quick composer, which turns off the microphone when it is hidden',
  { on: ['desktop'], expectedErrors: [/ERR_FAILED.*whisper/] },
  async (app) => {
    const { page } = app
    await app.openDraft('bakery')
    const quick = await app.nextWindow(() => page.keyboard.press('Control+Shift+Space'))
    await editorOf(quick).waitFor()
    await quick.page.keyboard.press('Escape')
    // Each window has its own draft and worktree. The main window continues to show its draft, so that the
    // user doesn't write to the new thread's agent by mistake.
    await editorOf(app).fill('Half a thought')
    await choose(app, 'Where the thread works', /^New worktree(?! with)/)
    await page.keyboard.press('Control+Shift+Space')
    // Wait until the window has opened completely, because it closes any open menus until then.
    await quick.page.locator('.quick-composer-root--idle').waitFor()
    expect((await editorOf(quick).innerText()).trim()).toBe('')
    await editorOf(quick).fill('Proof the dough')
    await choose(quick, 'Where the thread works', /^Project folder/)
    await editorOf(quick).focus()
    // The quick composer takes a moment to close, and the user may keep typing. Dispatch the keys within the
    // page, since Playwright's sometimes arrive too late.
    await editorOf(quick).evaluate((editor) => {
      editor.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))
      document.execCommand('insertText', false, '!')
    })
    await page.locator('.sidebar-row__label', { hasText: 'Proof the dough' }).first().waitFor()
    await expect.poll(() => editorOf(quick).innerText()).not.toContain('Proof')
    expect(await editorOf(app).innerText()).toBe('Half a thought')

    // Text that the user typed after sending must stay in the quick composer. Once the user has removed it,
    // the quick composer must switch to the project that the main window shows.
    await app.openDraft('tides')
    await expect.poll(async () => (await editorOf(quick).innerText()).trim()).toBe('!')
    const project = quick.page.getByRole('button', { name: 'Switch project' })
    const hasFocus = () => editorOf(quick).evaluate((editor) => editor === document.activeElement)
    await editorOf(quick).blur()
    await page.keyboard.press('Control+Shift+Space')
    await expect.poll(hasFocus).toBe(true)
    await expect.poll(() => editorOf(quick).innerText()).toBe('!')
    await editorOf(quick).fill('')
    await expect.poll(async () => (await editorOf(quick).innerText()).trim()).toBe('')
    await page.context().route(/huggingface\.co/, (route) => route.abort())
    const microphone = await quick.page.evaluateHandle(() => {
      const { stream } = new AudioContext().createMediaStreamDestination()
      navigator.mediaDevices.getUserMedia = async () => stream
      return stream.getTracks()[0]!
    })
    await page.keyboard.press('Control+Shift+Space')
    await project.getByText('tides').waitFor()
    await quick.page.getByRole('button', { name: 'Start dictation' }).click()
    await quick.page.getByRole('button', { name: 'Stop dictation' }).waitFor()
    await quick.page.keyboard.press('Control+Shift+Space')
    await expect.poll(() => microphone.evaluate(({ readyState }) => readyState)).toBe('ended')
  },
)

journey(
  'offers an agent that was just installed, and starts a thread with it',
  { on: ['browser', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    const started = await watchNewThreads(app)
    await app.openDraft('bakery')
    await press(picker(page, 'Model'))
    installStandInAgent(world, 'qwen', {
      models: { large: 'Large', small: 'Small' },
      modes: { default: 'Ask first', yolo: 'Full access' },
      says: 'Flour',
    })
    await world.client.call('refreshAgentStatuses', { wslDistros: [] })
    await page.getByRole('combobox', { name: 'Search models' }).fill('smal')
    await press(page.getByRole('option', { name: /^Small,/ }))
    await app.send('Weigh the flour')
    await expect
      .poll(started)
      .toMatchObject([{ agentKind: 'qwen', config: { model: 'small', approvalPolicy: 'default' } }])
  },
)

async function pastePicture(app: App): Promise<void> {
  await editorOf(app).evaluate(async (editor) => {
    const canvas = new OffscreenCanvas(8, 8)
    canvas.getContext('2d')
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([await canvas.convertToBlob()], 'image.png', { type: 'image/png' }))
    editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
}

journey(
  'keeps a pasted image over a reload, and sends it even if it is still being stored',
  { on: ['browser'], prepare: offerAdapterOfClaude },
  async (app) => {
    const { page } = app
    await app.openDraft('bakery')
    await editorOf(app).fill('settings')
    await pastePicture(app)
    await expect.poll(() => page.evaluate(() => Object.values(localStorage).join())).toContain('draft-asset')
    await app.reload()
    await app.press(page.getByRole('button', { name: 'Send', exact: true }))
    const received = page.getByText(/Attachments: (?!none)/)
    await received.waitFor()

    await page.evaluate(() => {
      const { prototype } = Blob
      const read = Object.getOwnPropertyDescriptors(prototype).arrayBuffer.value!
      prototype.arrayBuffer = async function () {
        await new Promise((resolve) => setTimeout(resolve, 1500))
        return read.call(this)
      }
    })
    await editorOf(app).fill('settings')
    await pastePicture(app)
    await editorOf(app).press('Enter')
    await expect.poll(() => received.count()).toBe(2)
    expect(await editorOf(app).innerText()).toBe('')

    // Paste a file that the browser only finishes storing after the user has left the thread. The draft must
    // still contain the file when the user returns.
    await editorOf(app).evaluate((editor) => {
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File(['1 egg'], 'recipe.txt', { type: 'text/plain' }))
      editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    })
    const thread = page.getByText('settings', { exact: true }).first()
    await app.openThread(app.world.threads.finished)
    await page.getByText('That was the tour.').waitFor()
    await thread.click()
    await page.getByText('recipe.txt').waitFor()
  },
)

journey(
  'shows that a message is still being sent while its image is uploaded',
  { on: ['browser'] },
  async (app) => {
    const { page } = app
    await app.openThread(await app.world.addThread({ title: 'Cakes', prompt: 'Hello' }))
    let send = () => {}
    const isShown = new Promise<void>((resolve) => (send = resolve))
    await page.route('**/api/files/attachment*', (route) => isShown.then(() => route.continue()))
    await (await app.enterComposer()).fill('settings')
    await pastePicture(app)
    await editorOf(app).press('Enter')
    const status = page.getByText('Sending your message')
    await status.waitFor()
    send()
    await page.getByText(/Attachments: (?!none)/).waitFor()
    // "Sending your message" may still be visible, because the agent may answer before the host has confirmed
    // the message.
    await status.waitFor({ state: 'detached' })
  },
)

journey(
  'offers to keep an unsent message when its thread or project is deleted elsewhere',
  // The window may still request data of the deleted thread, which the host answers with 404.
  { on: ['desktop', 'browser', 'phone'], expectedErrors: [/404/] },
  async (app) => {
    const { page, press, world } = app
    const { id } = world.threads.finished
    await app.openThread(world.threads.finished)
    const editor = await app.enterComposer()
    await editor.fill('Add a pinch of salt')
    await world.command(world.threads.finished, { kind: 'archive' })
    await press(page.getByRole('button', { name: 'Restore' }))
    await expect.poll(() => editorOf(app).innerText()).toBe('Add a pinch of salt')
    await world.client.post(`/api/threads/${id}/command`, { kind: 'delete' })
    const keep = page.getByRole('button', { name: 'Keep the text for a new thread' })
    await press(keep)
    await app.openDraft('bakery')
    await expect.poll(() => editorOf(app).innerText()).toBe('Add a pinch of salt')
    await keep.waitFor({ state: 'detached' })

    const bakery = await world.addProject(world.projects.bakery.path)
    await world.client.post('/api/projects/command', { kind: 'remove', projectId: bakery.id })
    await press(keep)
    await expect.poll(() => editorOf(app).innerText()).toBe('Add a pinch of salt')
    if (app.windowKind === 'phone') await press(page.getByRole('button', { name: /^Back/ }))
    await page
      .getByRole('button', { name: /^New thread in / })
      .first()
      .waitFor()
  },
)

journey(
  "keeps the prompt if the browser can't store it or the host rejects it",
  { on: ['browser'], expectedErrors: [/422/] },
  async (app) => {
    const { page } = app
    const started = await watchNewThreads(app)
    await app.openDraft('bakery')
    await page.evaluate(() => {
      const { prototype } = IDBObjectStore
      const add = Object.getOwnPropertyDescriptors(prototype).add
      prototype.add = () => {
        Object.defineProperty(prototype, 'add', add)
        throw new DOMException('Full', 'QuotaExceededError')
      }
    })
    await app.send('Sift')
    await page.getByRole('alertdialog').or(page.getByRole('alert')).first().waitFor()
    expect([await editorOf(app).innerText(), await started()]).toEqual(['Sift', []])

    await page.route('**/api/threads/*/command', (route) =>
      route.fulfill({ status: 422, json: { error: { code: 'refused', message: 'The oven is cold' } } }),
    )
    await editorOf(app).press('Enter')
    await page.getByText('The oven is cold').first().waitFor()
    await app.openDraft('bakery')
    await expect.poll(() => editorOf(app).innerText()).toBe('Sift')
  },
)
