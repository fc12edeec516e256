/*
 * Moves threads and side chats between the main window and windows of their own, and checks that
 * unsent text goes along. The journeys start from the same seeded thread, open it in the main
 * window, and then pop it or its side chat out. `page` stays the main window throughout, while
 * `window` is the separate one and has to be fetched anew after each time it was closed. `closing`
 * covers the buttons that end such a window.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { openThreadTool } from './steps/files.ts'
import { fileRow } from './steps/git.ts'
import { hoverAndClick } from './steps/hoverUntil.ts'
import { threadRow } from './steps/sidebar.ts'
import { scripted, type World } from './world/world.ts'

/**
 * With an id that is set here, the journeys can open and check the thread without getting it from
 * `seed`.
 */
const RYE = { id: '00000000-0000-4000-8000-000000000098', title: 'Rye' }
const seed = (world: World) =>
  world.addThread({
    threadId: RYE.id,
    title: RYE.title,
    prompt: scripted('Which flour?', { say: 'Dark rye, see `README.md`.' }),
  })

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })
const editor = (page: Page) => page.getByRole('textbox', { name: 'Message', exact: true })
const sideChat = (page: Page) => page.locator('[data-side-chat-surface]')
/**
 * Starts to wait before the click, because the window may close at once, and an event that came
 * earlier would be missed.
 */
const closing = (window: Page, name: string) =>
  Promise.all([
    window.waitForEvent('close'),
    // Ignore the error if the window closes before the click is confirmed.
    button(window, name)
      .click()
      .catch(() => undefined),
  ])

journey(
  'moves a thread to a separate window and back, with its draft',
  { on: ['desktop'], seed },
  async (app) => {
    const { page } = app
    const popOut = async () =>
      (await app.nextWindow(() => button(page, 'Open in its own window').click())).page
    await app.openThread(RYE)
    await editor(page).fill('run echo $((6 * 7)) loaves')
    let window = await popOut()
    await expect.poll(() => editor(window).innerText()).toBe('run echo $((6 * 7)) loaves')
    await editor(window).press('Enter')
    await button(window, 'Allow').waitFor()
    // The question for approval must still be there after a reload, and answering it must let the
    // thread go on.
    await window.reload()
    await button(window, 'Allow').click()
    await button(window, 'Stop').waitFor({ state: 'detached' })
    expect(await window.title()).toBe('Rye')

    await editor(window).fill('Half a thought')
    // The unsent text must return to the main window, even if that shows another thread by then.
    await app.openThread(app.world.threads.done)
    await closing(window, 'Return to the main window')
    await expect.poll(() => editor(page).innerText()).toBe('Half a thought')
    await popOut()
    // The other way back starts in the main window, which must then have the focus in the message
    // field.
    await button(page, 'Bring back here').click()
    await editor(page).and(page.locator(':focus')).waitFor()

    await openThreadTool(app, 'Changes')
    window = await popOut()
    await app.press(fileRow(app, 'Changes', 'src/cart.ts'))
    const line = page.locator('.diff-line').last()
    await hoverAndClick(line, line.getByRole('button'), { position: { x: 150, y: 8 } })
    await page.getByRole('textbox', { name: /^Comment on line/ }).fill('Why?')
    await button(page, 'Add to prompt').click()
    // The comment was written in the main window, but the thread is in the separate one, so it
    // must arrive in the message field there.
    await editor(window).getByText('cart.ts').waitFor()
    // The opposite direction: a link in the separate window opens its file in the main window.
    // Either an editor or a tab with the file's name will do.
    await button(window, 'README.md').last().click()
    await page
      .locator('.cm-editor, .monaco-editor')
      .or(page.getByRole('tab', { name: /README\.md/ }))
      .first()
      .waitFor()
    // Marking the thread as done must also close its window. The result is read from the host,
    // since that window is gone.
    await closing(window, 'Mark as done')
    await expect
      .poll(() => app.world.client.get(`/api/threads/${RYE.id}/history`))
      .toMatchObject({ thread: { done: true, status: 'inactive' } })
  },
)

journey(
  'offers to keep a draft from a separate window whose thread was deleted elsewhere',
  { on: ['desktop'], seed },
  async (app) => {
    const { page, world } = app
    await app.openThread(RYE)
    const { page: window } = await app.nextWindow(() => button(page, 'Open in its own window').click())
    await editor(window).fill('Half a thought')
    // Nothing is clicked in the separate window: the deletion alone must close it.
    await Promise.all([window.waitForEvent('close'), world.command(RYE, { kind: 'delete' })])
    // The text no longer has a thread to return to, so the main window offers it for a new one.
    await button(page, 'Keep the text for a new thread').click()
    await app.openDraft('bakery')
    await expect.poll(() => editor(page).innerText()).toBe('Half a thought')
  },
)

journey('a side chat works in the panel and in a separate window', { on: ['desktop'], seed }, async (app) => {
  const { page } = app
  const popOut = async () =>
    (await app.nextWindow(() => button(page, 'Open the side chat in a window').click())).page
  const sideEditor = (of: Page) => sideChat(of).getByRole('textbox', { name: 'Message', exact: true })
  // The file in which side chats are stored, in the `data` folder beside the home folder.
  const sideChats = join(app.world.home, '..', 'data', 'side-chats.json')
  await app.openThread(RYE)
  await app.send('/btw ')
  await sideEditor(page).fill('Why')
  let window = await popOut()
  await expect.poll(() => sideEditor(window).innerText()).toBe('Why')
  await sideEditor(window).fill(scripted('Why rye?', { echo: true }))
  // The side chat must return to the panel beside its thread, even if the main window shows another one by
  // then.
  await app.openThread(app.world.threads.done)
  await closing(window, 'Move the side chat to the panel')
  await sideEditor(page).getByText('Why rye?').waitFor()
  await sideEditor(page).press('Enter')
  // The reply echoes what the assistant was given. It must contain the thread's earlier answer, so
  // the side chat knows what was said there.
  await sideChat(page)
    .getByText(/Assistant:\s+Dark rye/)
    .waitFor()
  await button(page, 'Stop').waitFor({ state: 'detached' })
  // On the host, the side chat is a thread with this title, but the sidebar must not list it.
  expect(await threadRow(app, { title: 'Side chat: Rye' }).count()).toBe(0)

  await sideEditor(page).fill(scripted('And now?', { echo: true }))
  window = await popOut()
  // The thread gets another answer after the side chat has begun. The next question must bring it
  // along, so the echo has to contain `A pinch`.
  await app.world.prompt(RYE, scripted('And salt?', { say: 'A pinch.' }))
  await sideEditor(window).getByText('And now?').waitFor()
  await sideEditor(window).press('Enter')
  await window.getByText(/Assistant:\s+A pinch/).waitFor()

  const threads = () => app.world.client.get('/api/snapshot').then(JSON.stringify)
  // Shows that the title can be found in the snapshot. Otherwise, its absence after the deletion
  // would prove nothing.
  expect(await threads()).toContain('Side chat: Rye')
  await button(window, 'End the side chat').click()
  await closing(window, 'Delete')
  await expect.poll(threads).not.toContain('Side chat: Rye')

  // Use the first composer, because an open side chat has another one.
  const ask = async (question: string) => {
    await editor(page).first().fill(`/btw ${question}`)
    await editor(page).first().press('Enter')
  }
  // Without a question, the command only opens the side chat.
  await ask('')
  await sideEditor(page).fill('Half a thought')
  // A question after the command is sent at once. It must leave the thread's message field empty,
  // and must not touch the unsent text in the side chat.
  await ask(scripted('Quickly', { say: 'At once.' }))
  await sideChat(page).getByText('At once.', { exact: true }).waitFor()
  await expect.poll(async () => (await editor(page).first().innerText()).trim()).toBe('')
  await expect.poll(() => sideEditor(page).innerText()).toBe('Half a thought')

  // Another question continues the same side chat, so the earlier answer must remain visible.
  await ask(scripted('Once more', { say: 'Twice.' }))
  await sideChat(page).getByText('Twice.', { exact: true }).waitFor()
  await sideChat(page).getByText('At once.', { exact: true }).waitFor()

  await button(page, 'End the side chat').click()
  await button(page, 'Delete').click()
  await sideChat(page).waitFor({ state: 'detached' })
  await ask('')
  window = await popOut()
  await sideEditor(window).fill('In a window')
  // Wait until the text is stored, because the next question brings the side chat back to the
  // panel, where this text must appear again.
  await expect.poll(() => readFileSync(sideChats, 'utf8')).toContain('In a window')
  await ask(scripted('At last', { say: 'Done.' }))
  await sideChat(page).getByText('Done.', { exact: true }).waitFor()
  await expect.poll(() => sideEditor(page).innerText()).toBe('In a window')
})
