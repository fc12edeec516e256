/*
 * Opens a desktop window and a browser on the same host and checks that reading and writing in one
 * shows up in the other. Both must have the new thread open before either writes, since each
 * answer is awaited in both.
 */
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { scripted } from './world/world.ts'

journey(
  'shows new messages at once in both a desktop window and a paired browser',
  { on: ['desktop'] },
  async (desktop) => {
    const browser = await desktop.openAnother('browser')
    const news = desktop.page.getByRole('img', { name: 'Finished' })
    const unseen = await news.count()
    await browser.openThread(desktop.world.threads.finished)
    // Reading the thread in the browser must also clear its mark in the desktop window, so one
    // mark fewer remains.
    await expect.poll(() => news.count()).toBe(unseen - 1)

    const thread = await desktop.world.addThread({
      title: 'Seen twice',
      prompt: scripted('Begin', { say: 'Begun.' }),
    })
    for (const app of [desktop, browser]) await app.openThread(thread)

    for (const [writer, answer] of [
      [desktop, 'Written at the desk.'],
      [browser, 'Written on the way.'],
    ] as const) {
      await writer.send(scripted('Go on', { say: answer }))
      for (const { page } of [desktop, browser]) await page.getByText(answer, { exact: true }).waitFor()
    }

    await desktop.reload()
    await desktop.page.getByText('Written on the way.', { exact: true }).waitFor()
    // Exactly one copy: reloading must neither lose nor repeat the message.
    expect(await desktop.page.getByText('Written at the desk.', { exact: true }).count()).toBe(1)
    // The composer must get the focus, although the window appears before it has loaded its threads.
    await desktop.page
      .getByRole('textbox', { name: 'Message', exact: true })
      .and(desktop.page.locator(':focus'))
      .waitFor()
  },
)
