/*
 * Interrupts a message on its way and checks that it isn't lost. The tests reload the page or stop
 * the host with SIGKILL through `restartHost`, then follow the message in the window until it has
 * arrived, was sent again or was restored. The expected errors cover the failed requests and
 * sockets while no host is running.
 */
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { scripted } from './world/world.ts'
import { fateOf, heardWord, KILL_PROJECTS, newWord, prepareProjects } from './steps/killAtSend.ts'

/*
 * Closes the window or kills the host while a message is being sent. `npm run bench -- kills` does this a
 * thousand times, at random moments.
 */

journey(
  'starts a thread although the page reloads at once, and offers to resend after the host was killed',
  { on: ['browser', 'phone'], expectedErrors: [/Failed to load resource|WebSocket connection/] },
  async (app) => {
    const { page, press } = app
    await prepareProjects(app)
    await app.reload()
    const send = async () => {
      const word = newWord()
      await app.openDraft(KILL_PROJECTS.worktree)
      // Start waiting before sending, or a quick response could be missed. The word in the
      // request's body tells this message from the page's other requests.
      const begun = page.waitForResponse(
        (response) => response.ok() && !!response.request().postData()?.includes(word),
      )
      await app.send(heardWord(word))
      await begun
      return word
    }

    const left = await send()
    await app.reload()
    expect(await fateOf(app, left)).toBe('arrived')

    const killed = await send()
    // SIGKILL can't be handled, so the host gets no chance to finish or store anything on its way
    // out.
    await app.restartHost(undefined, 'SIGKILL')
    const message = page.locator('[data-user-message]', { hasText: killed })
    await message.getByText('Not sent').waitFor()
    await press(message.getByRole('button', { name: 'Send again' }))
    // Wait for the mark to go, so that the fate is asked only after the second attempt got
    // through.
    await message.getByText('Not sent').waitFor({ state: 'detached' })
    expect(await fateOf(app, killed)).toBe('arrived')
  },
)

journey(
  'restores a half-written answer after the host was killed, and lets the user send it',
  { on: ['browser'], expectedErrors: [/Failed to load resource|WebSocket connection/] },
  async (app) => {
    const { page, press, world } = app
    const prompt = 'Question me before you store the tides'
    const thread = await world.addThread({ title: 'Tides', prompt, until: 'needs_reply' })
    await app.openThread(thread)
    // The answer is only typed, not submitted, when the host dies.
    await page.getByPlaceholder('Type your own answer').fill('Keep them in files')
    await app.restartHost(undefined, 'SIGKILL')
    await page.getByText('Quorvane stopped before you answered.').waitFor()
    await press(page.getByRole('button', { name: 'Restore', exact: true }))
    await page.locator('[contenteditable=true]', { hasText: 'Keep them in files' }).waitFor()
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    await page.locator('[data-user-message]', { hasText: 'Keep them in files' }).waitFor()
    await world.waitForThread(thread, ({ interruptedTurn }) => interruptedTurn === undefined)
  },
)

journey(
  'when the host is back, sends the waiting messages in order, and each only once',
  { on: ['browser'], expectedErrors: [/Failed to load resource|WebSocket connection/] },
  async (app) => {
    const { page, world } = app
    // The long wait keeps the first turn running until the host is killed.
    const prompt = scripted('Count the tides', { wait: 600_000 })
    await app.openThread(await world.addThread({ title: 'Tides', prompt, until: 'working' }))
    const messages = page.locator('[data-user-message]')
    await messages.first().waitFor()
    const written = ['Count the ebbs, too', 'And the floods']
    // `restartHost` runs this callback after the old host has ended and before the new one starts,
    // so both texts are sent while nothing can receive them.
    await app.restartHost(async () => {
      for (const text of written) await app.send(text)
    }, 'SIGKILL')
    // Compares only the first line of each message, because the text of the first one goes on with
    // its script.
    const texts = async () => (await messages.allInnerTexts()).map((text) => text.split('\n')[0])
    // The whole list must match, so a swapped pair or a fourth entry from a repeated message
    // doesn't pass.
    await expect.poll(texts).toEqual(['Count the tides', ...written])
    await expect.poll(() => page.getByText('I am the practice agent').count()).toBe(2)
  },
)
