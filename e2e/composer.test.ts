/*
 * Drives the message composer as a user does and checks what ends up in the editor or in the
 * agent's answer. Each journey opens a thread first. Text is typed through the page's keyboard, so
 * it goes to whatever has the focus, and the order of presses and keys matters.
 */
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { scripted } from './world/world.ts'

journey(
  'sends a message with the selected model, effort and mode, and with a mentioned file',
  { on: ['desktop', 'browser', 'phone'] },
  async ({ page, world, press, openThread, enterComposer }) => {
    // Open a thread with a running agent, which has reported its commands, such as `/settings`. On a busy
    // machine, the host's initial check of all agents may miss these commands.
    await openThread(await world.addThread({ title: 'Ours', prompt: 'Hello', trusted: true }))
    const composer = page.locator('[data-quorvane-composer]')
    const editor = await enterComposer()
    // Takes the first match in whichever dialog is open, so press the button that opens the menu
    // first.
    const choice = (name: RegExp) => page.getByRole('dialog').getByText(name).first()

    await press(composer.getByRole('button', { name: /model/i }))
    await press(choice(/^steady/i))
    await press(composer.getByRole('button', { name: /effort/i }))
    await press(choice(/^High/))
    await press(composer.getByRole('button', { name: 'Add to the message' }))
    await press(page.getByLabel('Plan first'))
    await page.keyboard.press('Escape')
    // This button shows that the mode is on. Wait for it before writing the message.
    await composer.getByRole('button', { name: 'Turn off Plan' }).waitFor()

    await press(editor)
    await page.keyboard.type('/setti')
    await press(page.getByRole('option', { name: /settings/ }))
    // No space is typed before the "@", so the inserted command must leave the caret where a
    // mention can start.
    await page.keyboard.type('@cart.t')
    await press(page.getByRole('option', { name: /^cart\.ts/ }))
    await press(composer.getByRole('button', { name: /^Send/ }))

    // Go up to the parent element, because the pattern below also needs the effort, mode and file
    // that follow the model.
    const answer = page
      .getByText(/Model: /)
      .last()
      .locator('..')
    await expect
      .poll(() => answer.innerText())
      .toMatch(/Model: steady\s+.*Effort: high\s+.*Mode: plan\s+.*cart\.ts/s)
    // No polling is needed: the answer has arrived, so the editor must be empty by now.
    expect(await editor.innerText()).toBe('')
  },
)

journey('a tap on a suggestion inserts it, and the user can go on typing', { on: ['phone'] }, async (app) => {
  const { page, press } = app
  await app.openThread(app.world.threads.finished)
  const editor = await app.enterComposer()
  await page.keyboard.type('@cart.t')
  await press(page.getByRole('option', { name: /^cart\.ts/ }))
  // The typed text has no leading space, but the pattern below demands one. The insertion itself
  // must therefore add it.
  await page.keyboard.type('is long')
  await expect.poll(() => editor.innerText()).toMatch(/^\s*cart\.ts\s+is long/)
  // A tap on the conversation still folds the composer.
  await press(page.locator('[data-user-message]').last())
  await expect.poll(() => page.locator('.m-compose-dock[data-expanded]').count()).toBe(0)
})

journey(
  'after "Add to chat", the user can type directly after the quote',
  { on: ['desktop', 'browser'] },
  async ({ page, world, openThread }) => {
    await openThread(
      await world.addThread({
        title: 'Quoted',
        prompt: scripted('Why?', { say: 'It rained in `src/cart.ts:12`.' }),
      }),
    )
    const answer = page.locator('[data-assistant-message] p')
    // Wait until the host has found the file. The page then replaces the file's path with a button, which would
    // clear an earlier selection.
    await answer.getByRole('button', { name: 'src/cart.ts · L12' }).waitFor()
    await answer.selectText()
    await answer.click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Add to chat' }).click()
    const editor = page.locator('[data-quorvane-composer]').getByRole('textbox')
    // The quote must contain the text as the agent wrote it, "src/cart.ts:12", and not the
    // button's label, "src/cart.ts · L12".
    await editor.getByText('It rained in src/cart.ts:12.').waitFor()
    // Nothing clicks the editor before this, so the text arrives only if "Add to chat" has moved
    // the focus there.
    await page.keyboard.type('So what?')
    await expect.poll(() => editor.innerText()).toMatch(/It rained in src\/cart\.ts:12\.\s*So what\?/)
  },
)
