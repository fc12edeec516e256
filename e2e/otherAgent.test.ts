/*
 * Drives the dialog that hands a thread over to a different agent, in a browser window and in a
 * phone window. Each journey reaches the dialog through one shared helper and then takes its own
 * path: switching the thread itself, keeping an unsent prompt over reloads, or forking into a new
 * thread. Failures are provoked on purpose, by an installation that fails once, requests that get
 * no answer, and answers replaced by an error. The first and last journeys then check that a retry
 * takes effect exactly once.
 */
import { SCROLLER } from './harness/conversationView.ts'
import { expect } from 'vitest'
import type { AppWindow } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { offerAdapterOfClaude } from './world/agentRegistry.ts'
import { installStandInAgent } from './world/standInAgent.ts'
import { scripted, type ThreadName } from './world/world.ts'

const OURS = { threadId: '00000000-0000-4000-8000-000000000099', title: 'Ours' }

/**
 * Returns a locator and doesn't wait for the dialog. Playwright looks a locator up anew at each
 * use, so callers can go on using it after a reload.
 */
async function continueInAnotherAgent(
  { page, press, openThread, windowKind }: AppWindow,
  thread: Pick<ThreadName, 'title'>,
) {
  await openThread(thread)
  // In a phone window the button sits behind the thread's actions, so these have to be opened
  // first.
  if (windowKind === 'phone') await press(page.getByRole('button', { name: 'Thread actions' }))
  await press(page.getByRole('button', { name: 'Continue in another agent' }))
  return page.getByRole('dialog', { name: 'Continue in another agent' })
}

journey(
  "switches a working thread to an agent that isn't installed yet, and resends after a failed installation",
  {
    on: ['browser', 'phone'],
    prepare: (place) => offerAdapterOfClaude(place, { failsOnce: true }),
    // The long wait keeps the first turn from ending by itself, so the switch meets a thread that
    // is still working.
    seed: (world) =>
      world.addThread({ ...OURS, prompt: scripted('Knead', { wait: 600_000 }), until: 'working' }),
  },
  async (app) => {
    const { page, press } = app
    const said = (text: string) => page.locator(SCROLLER).getByText(text, { exact: true })
    const dialog = await continueInAnotherAgent(app, OURS)
    await dialog.getByRole('textbox').fill(scripted('Now you', { wait: 1000 }, { say: 'I take over.' }))
    await press(dialog.getByRole('button', { name: 'Switch', exact: true }))

    const message = page.locator('[data-user-message]', { hasText: 'Now you' })
    await message.getByText('Not sent').waitFor()
    await page.getByText('The disk is full.').first().waitFor()
    await press(message.getByRole('button', { name: 'Send again' }))
    // Sent without waiting for the first answer, so the resent message and this one can be pending
    // together.
    await app.send(scripted('And you', { say: 'So do I.' }))
    await said('So do I.').waitFor()
    // Counting while a turn still runs could miss a second answer that comes late.
    await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    // A resend that delivered the message twice would give [2, 1] here.
    expect([await said('I take over.').count(), await said('So do I.').count()]).toEqual([1, 1])
  },
)

journey(
  'keeps the prompt and images for "Continue in another agent" over a reload',
  { on: ['browser', 'phone'], prepare: offerAdapterOfClaude },
  async (app) => {
    const { page, press, reload, world } = app
    const dialog = await continueInAnotherAgent(app, world.threads.starred)
    const prompt = dialog.getByRole('textbox')
    await prompt.fill(scripted('Mend the ovens', { wait: 1000 }, { say: 'I take over.' }))
    // The paste is built inside the page: an 8 by 8 canvas becomes a real PNG file, which travels
    // in a synthetic paste event. `bubbles` lets handlers on parent elements see it too.
    await prompt.evaluate(async (field) => {
      const canvas = new OffscreenCanvas(8, 8)
      canvas.getContext('2d')!.fillRect(0, 0, 8, 8)
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File([await canvas.convertToBlob()], 'oven.png', { type: 'image/png' }))
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    })
    await dialog.getByText('oven.png').waitFor()
    // The tab is chosen before the reload and not again afterwards. The Fork button used below is
    // therefore there only if the choice is kept as well.
    await press(dialog.getByRole('tab', { name: 'Fork a new thread' }))
    await reload()
    await expect.poll(() => prompt.innerText()).toContain('Mend the ovens')
    await dialog.getByText('oven.png').waitFor()

    // A host that doesn't answer must not keep the dialog open. Closing it keeps the prompt.
    const fork = dialog.getByRole('button', { name: 'Fork', exact: true })
    // A handler that neither continues nor fulfils the route leaves the request pending.
    await page.route('**/api/**', () => undefined)
    await press(fork)
    await press(dialog.getByRole('button', { name: 'Close' }))
    await dialog.waitFor({ state: 'detached' })
    // Routes outlive a reload. Without this, the API requests of the reloaded page would hang too.
    await page.unrouteAll()
    await reload()
    await expect.poll(() => prompt.innerText()).toContain('Mend the ovens')
    await dialog.getByText('oven.png').waitFor()
    await press(fork)
    const answer = page.getByText('I take over.', { exact: true })
    await answer.waitFor()
    // Once the fork has gone through, a reload must bring back the answer but not the dialog with
    // its kept prompt.
    await reload()
    await answer.waitFor()
    expect(await dialog.count()).toBe(0)
  },
)

journey(
  'forks a thread to another agent only once, even if the answer is lost and the user retries',
  {
    on: ['browser', 'phone'],
    prepare: (place) =>
      installStandInAgent(place, 'qwen', { models: { coder: 'Coder' }, says: 'I take over.' }),
    expectedErrors: [/504/],
  },
  async (app) => {
    const { page, press, world } = app
    const dialog = await continueInAnotherAgent(app, world.threads.starred)
    await press(dialog.getByRole('tab', { name: 'Fork a new thread' }))
    // `route.fetch()` carries the request out on the host, and the page then gets an empty 504
    // instead of the answer. The page can't tell this from a request that had no effect.
    await page.route(/\/api\/threads\/[^/]+\/(command|history)/, async (route) => {
      await route.fetch()
      await route.fulfill({ status: 504, body: '' })
    })
    const fork = dialog.getByRole('button', { name: 'Fork', exact: true })
    await press(fork)
    await dialog.getByRole('alert').waitFor()
    await page.unrouteAll()
    await press(fork)
    await page.getByText('I take over.').waitFor()
    const known = JSON.stringify(await world.client.get('/api/snapshot'))
    // Searches the snapshot as text, so a fork counts wherever it is listed. A second fork would
    // give two matches, and no fork gives null, which fails as well.
    expect(known.match(/"title":"[^"]*\(fork\)"/g)).toHaveLength(1)
  },
)
