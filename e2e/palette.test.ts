/*
 * Drives the search dialog that Control+K opens, from the typed query to the effect of the chosen
 * thread, message, command or file. The shared `search` types the query and hands back a way to
 * pick the first result of a group, and the pane locators then tell whether the right thread came
 * up. Further journeys cover what surrounds the dialog: where the focus goes, Ctrl+F in other
 * panels, a phone's on-screen keyboard, dragging, and the user's own shortcuts. The last one
 * checks that a draft starts its agent before the first message is sent.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { DEFAULT_KEYBINDINGS } from '../renderer/contracts/settings/keybindings.ts'
import { journey } from './harness/journey.ts'
import { hoverUntil } from './steps/hoverUntil.ts'
import { addOnScreenKeyboard, keyboardOn } from './steps/onScreenKeyboard.ts'
import type { Place } from './world/place.ts'
import { installStandInAgent } from './world/standInAgent.ts'
import { scripted } from './world/world.ts'

const palette = (page: Page) => page.getByRole('dialog', { name: 'Search' })
/**
 * Panes that are in the document but hidden don't count, which the journeys that count panes or
 * wait for one to close rely on.
 */
const panes = (page: Page) => page.locator('[data-quorvane-thread-pane]').filter({ visible: true })
/**
 * Playwright matches a name given as a string by substring and without regard to case, so a longer
 * title that contains this one matches too.
 */
const paneOf = (page: Page, { title }: { title: string }) =>
  panes(page).filter({ has: page.getByRole('heading', { name: title }) })

/**
 * Returns a function instead of a result, because the caller picks the group. The locator it gives
 * is resolved when used, so results may still be arriving at that point.
 */
async function search(page: Page, query: string) {
  await page.keyboard.press('Control+K')
  // Typed keys go to whatever has the focus. Typing before the palette's field has it would put
  // the query somewhere else, such as the composer.
  await palette(page).getByRole('combobox').and(page.locator(':focus')).waitFor()
  await page.keyboard.type(query)
  return (group: string) => palette(page).getByRole('group', { name: group }).getByRole('option').first()
}

journey(
  'opens threads, messages, commands and files from the command palette',
  { on: ['desktop', 'browser'] },
  async ({ page, world }) => {
    const { finished, archived } = world.threads
    // The query leaves out a letter of "find", so the search has to tolerate the gap and still put
    // the right thread first, where Enter takes it.
    await search(page, 'fnd my way')
    await page.keyboard.press('Enter')
    await paneOf(page, finished).waitFor()

    await search(page, 'find')
    await page.keyboard.press('Control+Tab')
    await page.keyboard.press('Control+Tab')
    await page.keyboard.press('Control+Tab')
    // The third Control+Tab has to end at the Commands filter. Waiting for its pressed state keeps
    // Enter from choosing a result of another kind.
    await palette(page).getByRole('button', { name: 'Commands', pressed: true }).waitFor()
    await page.keyboard.press('Enter')
    const find = page.getByLabel('Find in conversation')
    const focusedFind = find.and(page.locator(':focus'))
    await focusedFind.waitFor()
    // Closes the conversation's search, so that Control+F has to open it again. The command and
    // the shortcut must lead to the same focused field.
    await page.keyboard.press('Escape')
    await page.keyboard.press('Control+F')
    await focusedFind.waitFor()
    // Escape must close only the palette. The conversation's own search stays open, and its field gets the
    // focus back.
    await search(page, '')
    await page.keyboard.press('Escape')
    await focusedFind.waitFor()
    await page.keyboard.press('Escape')

    // A sub-agent's messages have no row in the conversation, so a dialog must show the match.
    const survey = scripted('Look around', { delegate: 'Survey', steps: [{ say: 'There are zebrafish.' }] })
    await world.addThread({ title: 'Survey', prompt: survey, trusted: true })
    await (await search(page, 'zebrafish'))('Messages').click()
    const match = page.getByRole('dialog', { name: 'Match in earlier history' })
    await match.locator('[data-exact-match]', { hasText: 'There are zebrafish.' }).waitFor()
    await page.keyboard.press('Escape')
    await match.waitFor({ state: 'detached' })

    // The conversation must mark the match, even if the user has typed other accents.
    const otherRow = page.locator('.sidebar-row__label', { hasText: finished.title })
    // Puts the focus on a sidebar row first, so the check below can tell that opening a message
    // doesn't give the focus back to that row.
    await otherRow.focus()
    await (await search(page, 'relèases.md'))('Messages').click()
    await paneOf(page, archived).waitFor()
    // The field must hold the text as the message spells it. With the typed "relèases.md" it would
    // differ from the text to be marked.
    await expect.poll(() => find.inputValue()).toBe('releases.md')
    expect(await otherRow.and(page.locator(':focus')).count()).toBe(0)

    await (await search(page, 'releases'))('Files').click()
    await page.locator('.monaco-editor').first().waitFor()
  },
)

journey(
  'the command palette accepts text while its code is still loading',
  { on: ['browser'] },
  async ({ page, world, openThread, enterComposer, ready }) => {
    // A Promise runs its executor at once, so `release` is the real resolver by the next line. The
    // empty function merely gives the variable a value until then.
    let release = () => {}
    const released = new Promise<void>((resolve) => (release = resolve))
    await page.route('**/CommandPaletteBody-*.js', (route) => released.then(() => route.continue()))
    // The route has to be in place before the reload, or the script could load unhindered.
    // `commit` returns as soon as the navigation has begun to take effect, so the held script
    // can't block this call.
    await page.reload({ waitUntil: 'commit' })
    await ready()
    await openThread(world.threads.finished)
    const composer = await enterComposer()
    await page.keyboard.press('Control+K')
    await page.keyboard.type('find my')
    // While the code is held back, the field is a plain textbox. Once the code has loaded, it is a
    // combobox, so the two roles tell the stages apart.
    await expect.poll(() => palette(page).getByRole('textbox').inputValue()).toBe('find my')

    release()
    const field = palette(page).getByRole('combobox')
    await field.and(page.locator(':focus')).waitFor()
    // Typing goes on without a click, so the text, the focus and the caret must all carry over.
    // With the caret at the start, the result would be " wayfind my".
    await page.keyboard.type(' way')
    expect(await field.inputValue()).toBe('find my way')
    await page.keyboard.press('Escape')
    await composer.and(page.locator(':focus')).waitFor()
    // The composer had the focus when the palette opened, so keys that arrived too early would
    // have ended up in it.
    expect(await composer.innerText()).not.toContain('find')
  },
)

journey('Ctrl+F searches the panel that has the focus', {}, async ({ page, world }) => {
  // The shortcut is the same each time, and the focus decides which field it opens. Each call
  // therefore needs the focus in the intended panel first.
  const expectFind = async (name: string | RegExp) => {
    await page.keyboard.press('Control+F')
    await page.getByLabel(name).and(page.locator(':focus')).waitFor()
  }
  await (await search(page, world.threads.finished.title))('Threads').click()
  await paneOf(page, world.threads.finished).waitFor()
  await page.keyboard.press('Control+`')
  // Control+F pressed before the terminal has the focus would go to the conversation instead.
  await page.locator('.xterm :focus').waitFor()
  await expectFind('Find in the terminal')
  await page.keyboard.press('Control+Shift+E')
  await page.getByRole('treeitem').first().click()
  await expectFind('Search files')
})

journey(
  'opens threads and messages from the command palette on a phone',
  { on: ['phone'] },
  async ({ page, press, world }) => {
    await addOnScreenKeyboard(page)
    const found = await search(page, 'cart')
    await keyboardOn(page).waitFor()
    await found('Messages').waitFor()
    // Runs inside the page, so it can use its argument and the page's globals but nothing from
    // this module. With a visible height of 400, a dialog whose lower edge is at 401 reaches below
    // the keyboard's top.
    const reachesBelowKeyboard = (dialog: Element) =>
      dialog.getBoundingClientRect().bottom > window.visualViewport!.height
    // Polled, because the dialog may need a moment to adapt after the keyboard appears.
    await expect.poll(() => palette(page).evaluate(reachesBelowKeyboard)).toBe(false)
    await page.keyboard.press('Escape')

    await press((await search(page, 'gift cards'))('Threads'))
    await page.getByRole('heading', { name: world.threads.inWorktree.title }).waitFor()
    await press((await search(page, 'releases.md'))('Messages'))
    await page.getByRole('heading', { name: world.threads.archived.title }).waitFor()
    const find = page.getByRole('search').filter({ has: page.getByLabel('Find in conversation') })
    // An x of 0 or less would mean that the search bar touches the window's left edge or is cut
    // off there.
    expect((await find.boundingBox())!.x).toBeGreaterThan(0)
  },
)

journey(
  'dragging a thread out of the command palette opens it beside another thread',
  {},
  async ({ page, world }) => {
    const { finished, starred } = world.threads
    await (await search(page, finished.title))('Threads').click()
    // Measured before the palette opens again, while the pane is all there is to look at. The drop
    // point is derived from this box.
    const box = (await paneOf(page, finished).boundingBox())!
    const handle = page.getByTitle(`Drag ${starred.title}`)
    // The drag handle appears when the pointer is over the result, so the row is hovered until the
    // handle is there.
    await hoverUntil((await search(page, starred.title))('Threads'), handle)
    await handle.hover()
    await page.mouse.down()
    // Many small steps give the stream of pointer moves that a drag needs. For a pane at x 300
    // with a width of 1000, the pointer comes to 1260 and then 1270, near the right edge and at
    // half the height.
    await page.mouse.move(box.x + box.width - 40, box.y + box.height / 2, { steps: 20 })
    await page.mouse.move(box.x + box.width - 30, box.y + box.height / 2, { steps: 5 })
    await page.mouse.up()
    await palette(page).waitFor({ state: 'detached' })
    await expect.poll(() => panes(page).count()).toBe(2)
  },
)

/**
 * Four of the five added entries compete for Alt+J. The first has a malformed condition and
 * another names an unknown command, and both must be passed over without spoiling the rest. Of the
 * remaining two, `pane.close` applies to worktree threads and stands before the unconditional
 * `editor.open`, so Alt+J closes the pane there and opens README.md elsewhere.
 */
const KEYS = JSON.stringify({
  version: 1,
  keybindings: [
    { command: 'settings.open', key: 'Alt+J', when: 'hasThread & typo' },
    { command: 'terminal.command.run', key: 'Alt+U', args: { command: 'echo ran > ran.txt' } },
    { command: 'no.such.command', key: 'Alt+J' },
    { command: 'pane.close', key: 'Alt+J', when: "view == 'thread' && worktree" },
    { command: 'editor.open', key: 'Alt+J', args: { path: 'README.md' } },
    ...DEFAULT_KEYBINDINGS.keybindings,
  ],
})

journey(
  "applies the user's own keyboard shortcuts",
  {
    on: ['desktop', 'browser'],
    storage: { 'quorvane.browser.keybindings.v1': KEYS },
    // The same bindings go into the browser's storage and into this file, so one journey covers
    // both kinds of window.
    prepare: ({ dataDir }) => writeFileSync(join(dataDir, 'keybindings.json'), KEYS),
  },
  async ({ page, world }) => {
    const { finished, inWorktree } = world.threads
    await (await search(page, inWorktree.title))('Threads').click()
    await paneOf(page, inWorktree).waitFor()
    await page.keyboard.press('Alt+J')
    await paneOf(page, inWorktree).waitFor({ state: 'hidden' })

    await (await search(page, finished.title))('Threads').click()
    await paneOf(page, finished).waitFor()
    await page.keyboard.press('Alt+U')
    // `echo` ends its output with a newline, which the file must contain too.
    await expect.poll(() => world.projects.bakery.read('ran.txt')).toBe('ran\n')
    await page.keyboard.press('Alt+J')
    await page.getByRole('tab', { name: 'README.md' }).waitFor()
  },
)

journey(
  'sends a slash command from the command palette, and shows an error if the host rejects it',
  { live: true, expectedErrors: [/status of 403/] },
  async ({ page, world }) => {
    const { idle } = world.threads
    await (await search(page, idle.title))('Threads').click()
    await paneOf(page, idle).waitFor()
    await (await search(page, '/warning'))('Commands').click()
    // Accepts the command with or without its slash, but not a longer text that merely contains
    // the word.
    await paneOf(page, idle)
      .getByText(/^\/?warning$/)
      .first()
      .waitFor()

    const error = { code: 'forbidden', message: 'Not from this device.' }
    // Set up after the first command, which had to reach the host. From here on the host doesn't
    // see the request, and the page must show the message from this made-up answer.
    await page.route('**/send', (route) => route.fulfill({ status: 403, json: { error } }))
    await (await search(page, '/warning'))('Commands').click()
    await page.getByText(error.message).waitFor()
  },
)

/**
 * The setup and the journey both derive the path from the place, so they agree on it without a
 * shared variable.
 */
const startLogOf = ({ folder }: Place) => join(folder, 'starts.log')

journey(
  "starts a new thread's agent while the user is still writing the first message",
  {
    on: ['desktop', 'browser'],
    prepare: (place) =>
      installStandInAgent(place, 'gemini', {
        models: { large: 'Large' },
        says: 'Answered by {pid}',
        startLog: startLogOf(place),
      }),
    async seed({ client, projects, addProject }) {
      const { id: projectId } = await addProject(projects.bakery.path)
      const lastDraftConfig = { agentKind: 'gemini', model: 'large' }
      await client.post('/api/projects/command', { kind: 'set-draft-config', projectId, lastDraftConfig })
    },
  },
  async ({ page, world, openDraft, send }) => {
    // Keeps the starts in the bakery folder, as a line ends with the agent's folder. The empty
    // string after the last newline drops out in the same way.
    const starts = () =>
      readFileSync(startLogOf(world), 'utf8')
        .split('\n')
        .filter((line) => line.endsWith(world.projects.bakery.path))
    await openDraft('bakery')
    // Nothing has been sent yet, so this one start comes from opening the draft.
    await expect.poll(starts).toHaveLength(1)
    const [waiting] = starts()
    await send('Hello')
    // A log line begins with the process id. The answer must name the same id, which shows that
    // the waiting process replied and not a second one started by sending.
    await page.getByText(`Answered by ${waiting?.split(' ')[0]}`).waitFor()
  },
)
