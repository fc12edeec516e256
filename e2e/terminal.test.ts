/*
 * Tests the terminal from the shell up to the page: whether shells outlive lost connections and
 * reloads, which window gets which shell, where the focus goes, and how copying, links and touch
 * input work. Many tests set a shell variable and print it later, because only the same shell
 * still knows its value. Commands often contain a sum such as `$((6 * 7))`, so that the expected
 * 42 can't come from the typed command, only from its output.
 */
import { hostname } from 'node:os'
import { expect } from 'vitest'
import { cleanTerminalText } from '../renderer/state/conversation/projection/cleanTerminalText.ts'
import { appWindow } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { openTerminal, watchTerminalScreen } from './harness/openTerminal.ts'
import type { App } from './harness/withApp.ts'
import { expireAccessToken, holdSockets } from './steps/connection.ts'
import { editorText, openThreadTool } from './steps/files.ts'
import { addOnScreenKeyboard, keyboardOn } from './steps/onScreenKeyboard.ts'
import { openHosts } from './steps/remoteAccess.ts'

/** Waits for the text, and until the screen shows the end of the output that the host has stored. */
async function expectHostsTail({ page, world }: App, screen: () => Promise<string>, text: string) {
  // Comes first, because the comparison below would also succeed before the command has printed
  // anything.
  await expect.poll(screen).toContain(text)
  const threadId = await page.locator('[data-terminal-id]').first().getAttribute('data-terminal-id')
  // Long lines wrap on the screen but not in the stored output, so compare without any whitespace.
  const squeeze = (lines: string) => lines.replaceAll(/\s/g, '')
  await expect
    .poll(async () => {
      const { data } = await world.client.call<{ data: string }>('readTerminalSnapshot', { threadId })
      const shown = squeeze(await screen())
      // Compares as many characters as the screen shows. With an empty screen, `slice(-0)` keeps
      // the whole output, so that doesn't pass unless the host has nothing either.
      const tail = squeeze(cleanTerminalText(data.replaceAll('\r\n', '\n'))).slice(-shown.length)
      // Returns both texts if they differ, so that a failure shows them.
      return shown === tail || { shown, tail }
    })
    .toBe(true)
}

journey(
  'keeps a shell and its output through lost connections, a new token and a reload',
  { on: ['desktop', 'browser'], env: { SHELL: '/bin/bash' }, expectedErrors: [/401/] },
  async (app) => {
    const { page } = app
    const dropSockets = await holdSockets(app)
    const { screen, run } = await openTerminal(app)
    const shows = (text: string) => expectHostsTail(app, screen, text)
    await run('KEPT=$((6 * 7)); echo "in $(basename $PWD) 日本語"')
    await shows('in bakery 日本語')

    await dropSockets()
    // Prints 42 only if this is still the shell that set the variable.
    await run('echo dropped $KEPT')
    await shows('dropped 42')

    // An expired access token can only be tested in a browser. The desktop program sends the requests of
    // desktop windows, so the test can't change their token.
    if (app.windowKind === 'browser') {
      await expireAccessToken(app)
      // Starts to wait before the command is typed, as the response could otherwise arrive
      // unnoticed.
      await Promise.all([page.waitForResponse('**/oauth/token'), run('echo renewed $KEPT')])
      await shows('renewed 42')
    }

    // Enough output to show whether the end still arrives complete and in order.
    await run('seq 1 200000')
    await shows('199999\n200000\n')

    await app.reload()
    await shows('199999\n200000\n')
    await run('echo kept $KEPT')
    await shows('kept 42')

    await page.keyboard.press('Control+f')
    // The numbers from 199990 to 199999 give ten matches. If all output is kept, 19999 and 119999
    // make it twelve, so the total starts with a 1 and has a second digit.
    await page.getByRole('textbox', { name: 'Find in the terminal' }).fill('19999')
    await page
      .getByRole('search')
      .getByText(/ of 1\d/)
      .waitFor()
    await page.keyboard.press('Escape')

    await app.openContextMenu(page.getByRole('group', { name: 'Terminal tabs' }).getByRole('button').first())
    await app.press(page.getByRole('menuitem', { name: 'Split the terminal' }))
    await page.getByRole('separator', { name: 'Resize the split terminal' }).waitFor()
    await run('exit')
    await page.getByRole('separator', { name: 'Resize the split terminal' }).waitFor({ state: 'detached' })
    // The variable is unset in the shell that remains, so it is the one that the split has
    // created.
    await run('echo "other ${KEPT:-shell}"')
    await expect.poll(screen).toContain('other shell')
    await run('exit')
    await page.locator('[data-terminal-id]').waitFor({ state: 'detached' })
  },
)

journey(
  'shows the old output above a new shell after the host was killed',
  { env: { SHELL: '/bin/bash' }, expectedErrors: [/Failed to load resource|WebSocket connection/] },
  async (app) => {
    const { screen, run } = await openTerminal(app)
    await run('KEPT=$((6 * 7)); echo "in $KEPT"')
    await expect.poll(screen).toContain('in 42')
    await app.restartHost(undefined, 'SIGKILL')
    // The old output must come before the notice, and `[^]*` also spans the line breaks between
    // them.
    await expect.poll(screen).toMatch(/in 42[^]*A new one is starting/)
    // The variable died with the old shell, so the fallback is printed.
    await run('echo "now ${KEPT:-another}"')
    await expect.poll(screen).toContain('now another')
  },
)

journey(
  'a new window takes over the terminals of a closed window, but not those of an open one',
  { env: { SHELL: '/bin/bash' } },
  async (app) => {
    // Further windows open in the same browser context, where they share storage and can reach
    // each other.
    const context = app.page.context()
    async function openNext() {
      const next = appWindow(await context.newPage(), 'browser')
      await next.page.goto(app.page.url())
      await next.ready()
      // A new window asks the other windows which terminals they show, and waits a moment for their
      // answers. Wait longer than that.
      await next.page.waitForTimeout(1000)
      return openTerminal(next)
    }
    const { run } = await openTerminal(app)
    await run('KEPT=$((6 * 7))')
    // The first window is still open, so this one must get a shell of its own, without the
    // variable.
    const second = await openNext()
    await second.run('echo "now ${KEPT:-another}"')
    await expect.poll(second.screen).toContain('now another')

    await app.page.close()
    // Now the first shell is free. The second window is still open, and its shell would print no
    // 42.
    const third = await openNext()
    await third.run('echo "again $KEPT"')
    await expect.poll(third.screen).toContain('again 42')
  },
)

journey('keeps the focus in the composer when the terminal follows the selected thread', {}, async (app) => {
  const { page, world } = app
  const { run } = await watchTerminalScreen(app)
  for (const thread of [world.threads.finished, world.threads.failed]) {
    await app.openThread(thread)
    await openThreadTool(app, 'Terminal')
    await page.locator('[data-terminal-id] textarea:focus').waitFor()
  }
  // The loop has ended on the failed thread, so this switches threads once more, but without
  // choosing the terminal.
  await app.openThread(world.threads.finished)
  await page.getByRole('heading', { name: 'bakery', exact: true }).waitFor()
  const prompt = page.getByRole('textbox', { name: 'Message', exact: true })
  await prompt.and(page.locator(':focus')).waitFor()
  await page.waitForTimeout(300) // Gives the terminal time to take the focus, which it must not do.
  // Types to whatever has the focus, so the text shows up in the composer only if the terminal
  // hasn't taken it.
  await page.keyboard.type('Rye')
  await prompt.getByText('Rye').waitFor()

  await run('echo flour$((6 * 7))')
  // The row must start with the result, which leaves out the row of the command itself.
  const printed = page.locator('.xterm-rows > div').filter({ hasText: /^flour42/ })
  await printed.waitFor()
  const { x, y } = (await printed.boundingBox())!
  // A double click selects the word under the pointer, which the menu then pastes.
  await page.mouse.dblclick(x + 12, y + 5)
  await page.mouse.click(x + 12, y + 5, { button: 'right' })
  await app.press(page.getByRole('menuitem', { name: 'Paste into the message' }))
  await prompt.and(page.locator(':focus')).waitFor()
  await page.waitForTimeout(300)
  await page.keyboard.type(', why?')
  // The typed text must follow the pasted word, so the cursor has to be behind it.
  await prompt.getByText('flour42, why?').waitFor()

  await app.reload()
  await page.locator('[data-terminal-id]').filter({ visible: true }).waitFor()
  await prompt.and(page.locator(':focus')).waitFor()
  await page.waitForTimeout(300)
  await page.keyboard.type(' Tell me.')
  // The draft from before the reload must still be there, with the cursor at its end.
  await prompt.getByText('flour42, why? Tell me.').waitFor()
})

journey(
  'the terminal can copy, paste and open file references, and run without a project',
  { on: ['desktop'], settings: { terminalPosition: 'right' } },
  async (app) => {
    const { page, world } = app
    const { screen, run } = await watchTerminalScreen(app)
    const printed = (text: RegExp) => page.locator('.xterm-rows > div').filter({ hasText: text }).last()
    async function pointAt(text: RegExp) {
      await printed(text).waitFor()
      const { x, y, height } = (await printed(text).boundingBox())!
      // The terminal only looks for links when the pointer enters a row.
      await page.mouse.move(x + 12, y + height * 3)
      await page.mouse.move(x + 12, y + height / 2)
      // Returns the point, so that callers can click where the pointer already is.
      return [x + 12, y + height / 2] as const
    }

    await app.press(page.getByRole('button', { name: 'Terminal', exact: true }).first())
    await run('echo "at $PWD"')
    // Without a project, the shell starts in the home folder.
    await expect.poll(screen).toContain(`at ${world.home}`)
    await run('exit')
    await page.locator('[data-terminal-id]').waitFor({ state: 'detached' })

    await openTerminal(app)
    await run('echo sour$((6 * 7))')
    await page.mouse.dblclick(...(await pointAt(/^sour42/)))
    // With text selected, this copies instead of interrupting the shell.
    await page.keyboard.press('Control+c')
    await page.keyboard.type('echo pasted-')
    await page.keyboard.press('Control+v')
    await expect.poll(screen).toContain('pasted-sour42')
    // Copies through an escape sequence, as programs do that handle the mouse themselves.
    await run(`; printf '\\e]52;c;%s\\a' $(printf crème | base64); echo rye$((6 * 7))`)
    // This is printed after the escape sequence, so once it shows, the terminal has received the
    // sequence too.
    await expect.poll(screen).toContain('rye42')
    await page.keyboard.type('echo taken-')
    await page.keyboard.press('Control+v')
    await expect.poll(screen).toContain('taken-crème')

    // The panel covers the composer, which must not get the focus while it is hidden.
    const output = await pointAt(/^rye42/)
    await page.mouse.dblclick(...output)
    await page.mouse.click(...output, { button: 'right' })
    await app.press(page.getByRole('menuitem', { name: 'Paste into the message' }))
    await page.getByText('Added to the message').waitFor()
    expect(
      await page.getByRole('textbox', { name: 'Message', exact: true }).and(page.locator(':focus')).count(),
    ).toBe(0)

    // Clicking a file name must open the file in the shell's current folder, not the one with the same name
    // in the project's folder.
    world.projects.bakery.write({ 'rye.txt': 'none\nof this\n', 'part/rye.txt': 'flour\nwater\n' })
    // The leading semicolon ends the `echo taken-crème` that is still on the command line.
    // Clearing the screen then removes the earlier output.
    await run('; clear; cd part; echo rye.txt:2')
    const reference = await pointAt(/^rye\.txt:2/)
    // The pointer cursor shows that the terminal has recognized the link. An earlier click would
    // do nothing.
    await page.locator('.xterm-cursor-pointer').waitFor()
    await page.mouse.click(...reference)
    await editorText(app).getByText('water').waitFor()
  },
)

journey(
  "shows keys that a tablet's keyboard lacks, such as Control, above that keyboard",
  { on: ['tablet'] },
  async (app) => {
    const { page, press, world } = app
    const { screen } = await watchTerminalScreen(app)
    await app.openThread(world.threads.finished)
    await openThreadTool(app, 'Terminal')
    await expect.poll(screen).not.toBe('')
    await page.getByLabel('Terminal input').and(page.locator(':focus')).waitFor()
    await press(page.getByRole('button', { name: 'Control' }))
    await press(page.getByRole('button', { name: 'C', exact: true }))
    // The terminal echoes this for Control+C, so the two presses were combined.
    await expect.poll(screen).toContain('^C')

    const keyboardTop = 420
    // The function runs in the page and can't see the test's variables, so the height is passed to
    // it. Redefining the property fires no event, hence the one sent by hand.
    await page.evaluate((height) => {
      Object.defineProperty(visualViewport, 'height', { value: height })
      visualViewport!.dispatchEvent(new Event('resize'))
    }, keyboardTop)
    for (const name of ['Esc', 'Send'])
      await expect
        .poll(async () => {
          const { y, height } = (await page.getByRole('button', { name, exact: true }).boundingBox())!
          // The button's lower edge: one at 380 that is 40 high ends at 420, and just fits.
          return y + height
        })
        .toBeLessThanOrEqual(keyboardTop)
  },
)

journey('a long press in the terminal offers to copy and paste', { on: ['phone', 'tablet'] }, async (app) => {
  const { page, press, windowKind, world } = app
  const { screen } = await watchTerminalScreen(app)
  // Must come before the terminal gets the focus, because the keyboard reacts to changes of focus.
  // A reload would remove it.
  await addOnScreenKeyboard(page)
  await app.openThread(world.threads.finished)
  if (windowKind === 'tablet') await openThreadTool(app, 'Terminal')
  else {
    await press(page.getByRole('button', { name: 'Thread actions' }))
    await press(page.getByRole('button', { name: 'Project terminal' }))
  }
  // Waits for both, as the keyboard opens a moment after the field has got the focus.
  const takesKeys = async () => {
    await page.locator('[data-terminal-id] textarea:focus').waitFor()
    await keyboardOn(page).waitFor()
  }
  await takesKeys()
  await page.keyboard.type('echo sour$((6 * 7))\n')
  // Wait for the next prompt. Until then, the terminal may still replace the row that is pressed below.
  await expect.poll(screen).toMatch(/^sour42\n\S/m)
  const choose = async (name: string) => {
    await app.openContextMenu(page.locator('.xterm-rows span', { hasText: /^sour42/ }).first())
    await press(page.getByRole('button', { name, exact: true }))
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    // The menu takes the focus away, and each choice must give it back along with the keyboard.
    await takesKeys()
  }
  await choose('Copy')
  await page.keyboard.type('echo pasted-')
  await choose('Paste')
  // The pasted word joins the typed text on the command line, which is never run.
  await expect.poll(screen).toContain('echo pasted-sour42')
})

journey(
  'before a host is removed, lists the programs that are running in its terminals',
  { on: ['browser'], env: { SHELL: '/bin/bash' } },
  async (app) => {
    const { page, press } = app
    const { run } = await openTerminal(app)
    // Keeps running for longer than the test needs, so the shell is busy when the host is removed.
    await run('sleep 500')
    await openHosts(app)
    await press(page.getByRole('button', { name: hostname() }).last())
    await press(page.getByRole('dialog').getByRole('button', { name: 'Remove host' }))
    // The list shows the program's name without its argument.
    await page.getByRole('alertdialog').getByRole('listitem').getByText('sleep', { exact: true }).waitFor()
  },
)
