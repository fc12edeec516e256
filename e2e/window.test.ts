/*
 * Checks how the app's windows behave: split panes and docked panels, the scroll position, the
 * back button on phones and tablets, an unreachable host, notifications, and narrow windows. The
 * journeys act as a user would and poll for results that settle late, such as layout and history.
 * Within a journey, the steps build on each other, so a step that is moved or removed changes
 * where the later ones start. The layout checks share `box`, and compare positions and sizes in
 * CSS pixels.
 */
import type { Locator } from 'playwright-core'
import { expect } from 'vitest'
import type { ThreadSnapshot } from '../renderer/contracts/records/threads/threadSnapshot.ts'
import { conversationShown, distanceFromEnd, rowAtRest, SCROLLER } from './harness/conversationView.ts'
import { journey } from './harness/journey.ts'
import { nextFrames } from './harness/nextFrames.ts'
import { openThreadTool } from './steps/files.ts'
import { pickUpByKeys, dropOn, paneOf, sidebarRow } from './steps/panes.ts'
import { scripted } from './world/world.ts'

/**
 * The target must be visible. Playwright gives `null` for a hidden element, and reading `x` or `y`
 * of that throws.
 */
const box = async (target: Locator) => (await target.boundingBox())!

journey(
  'panes are split, swapped, resized, moved and closed',
  { on: ['browser', 'desktop'], viewport: { width: 1500, height: 900 } },
  async ({ page, world, openThread, reload }) => {
    const { finished, starred } = world.threads
    // Locators are looked up anew at each use. So `second` can be defined before its pane exists,
    // and both still find their threads after the panes have swapped places.
    const [first, second] = [paneOf(page, finished), paneOf(page, starred)]
    const grip = first.getByRole('button', { name: 'Move pane' })
    const isFirstLeft = async () => (await box(first)).x < (await box(second)).x
    await openThread(finished)
    // This unsent text is read again after the swap and the resizing, neither of which may lose
    // it.
    await first.getByRole('textbox').fill('Not sent yet')

    await dropOn(page, sidebarRow(page, starred), first, { x: 0.95, y: 0.5 })
    await expect.poll(isFirstLeft).toBe(true)
    // A drop in the middle of a pane swaps the two, whereas the drop near the right edge above has
    // split the pane.
    await dropOn(page, grip, second, { x: 0.5, y: 0.5 })
    await expect.poll(isFirstLeft).toBe(false)

    const divider = page.getByRole('separator', { name: 'Resize panes side by side' })
    await divider.hover()
    await page.mouse.down()
    // The pointer goes to the left edge of the window, but the divider stops at 27, so the pane on
    // the left keeps some of its width.
    await page.mouse.move(0, 400, { steps: 4 })
    await page.mouse.up()
    await expect.poll(() => divider.getAttribute('aria-valuenow')).toBe('27')
    // Ten presses lead from 27 to 47, which makes 2 for each press.
    for (let step = 0; step < 10; step += 1) await divider.press('ArrowRight')
    await expect.poll(() => divider.getAttribute('aria-valuenow')).toBe('47')
    await page.getByRole('separator', { name: 'Resize sidebar' }).press('ArrowLeft')
    expect(await first.getByRole('textbox').innerText()).toContain('Not sent yet')

    // `second` is the left pane since the swap, so its `x` depends on the width of the sidebar.
    // The same number after the reload shows that this width was kept, as the value of 47 does for
    // the divider.
    await expect.poll(async () => (await box(second)).x).toBe(326)
    await reload()
    await expect.poll(() => divider.getAttribute('aria-valuenow')).toBe('47')
    await expect.poll(async () => (await box(second)).x).toBe(326)

    await pickUpByKeys(page, grip)
    for (let step = 0; step < 4; step += 1) {
      // Hold the key for a moment and wait for frames after it, so that the page handles the moves
      // one by one instead of in a burst.
      await page.keyboard.press('Shift+ArrowLeft', { delay: 50 })
      await nextFrames(page)
    }
    // Space drops the pane, so first wait until the page shows where it would land.
    await page.locator('[data-drop-indicator]').waitFor()
    await page.keyboard.press('Space')
    // The panes were side by side until now. A smaller `y` means that the first one has moved
    // above the other.
    await expect.poll(async () => (await box(first)).y < (await box(second)).y).toBe(true)

    await second.getByRole('button', { name: 'Close thread' }).click()
    await second.waitFor({ state: 'detached' })
    // The remaining pane must fill the whole main area. Only the pane is measured again on each
    // try; the main area is measured once, before the polling starts.
    await expect.poll(() => box(first)).toEqual(await box(page.getByRole('main')))
  },
)

journey(
  'keeps the scroll position of a thread that got new messages while another was open',
  { on: ['browser', 'desktop', 'phone'] },
  async ({ page, world, windowKind, press, swipe, openThread }) => {
    const thread = await world.addThread({ title: 'Long one', prompt: 'many 60', trusted: true })
    // Opens another thread, sends a prompt to the long one while it is out of sight, and comes
    // back to it. A phone shows one page at a time, so it has to go back to the list before it can
    // open the next thread.
    async function leaveAndReturn() {
      if (windowKind === 'phone') await page.goBack()
      await openThread(world.threads.finished)
      await page.getByText('That was the tour.').first().waitFor()
      await world.prompt(thread, 'many 20')
      if (windowKind === 'phone') await page.goBack()
      await openThread(thread)
      // `$=` compares the end of the attribute, so this also matches if something precedes the id.
      await page.locator(`[data-quorvane-find-scope][data-thread-id$="${thread.id}"]`).waitFor()
      await conversationShown(page)
    }
    await openThread(thread)
    await conversationShown(page)
    if (windowKind === 'phone') await swipe(page.locator(SCROLLER), { y: 350 })
    else await page.locator(SCROLLER).press('PageUp')
    // Make sure that the view has left the end before choosing a row to measure. At the end, the
    // view would follow new messages, as the last check of this journey expects.
    await expect.poll(() => distanceFromEnd(page)).toBeGreaterThan(250)
    // The row is found by its id, not by its place in the list, so it stays the same row when
    // messages are added.
    const row = page.locator(`[data-item-id="${await rowAtRest(page)}"]`)
    const { y } = await box(row)

    await leaveAndReturn()
    // The row may be off by at most 1 pixel, although the thread has become longer in the
    // meantime.
    expect(Math.abs((await box(row)).y - y)).toBeLessThanOrEqual(1)

    await press(page.getByRole('button', { name: 'Scroll to latest' }))
    await expect.poll(() => distanceFromEnd(page)).toBe(0)
    // This time the thread is left while it shows its end. The distance must be 0 again, which
    // means that the view has moved down past the new messages.
    await leaveAndReturn()
    await expect.poll(() => distanceFromEnd(page)).toBe(0)
  },
)

journey(
  'the back button, reloads and fast taps on a phone lead to the expected page',
  { on: ['phone'] },
  async ({ page, world, press, openThread, reload, settle }) => {
    const { finished } = world.threads
    const home = page.locator('[data-mobile-home]')
    const thread = page.getByRole('button', { name: 'Thread actions' })
    const notes = page.locator('.m-back', { hasText: 'Notes' })
    // Reads how many entries the app counts below the current page, from the state of the
    // browser's history entry. On a thread that was opened from the home page, this is 0.
    const depth = () => page.evaluate(() => history.state.__quorvaneMobilePage.below.length)
    // Must start where the thread can be tapped, such as on the home page. Ends two levels deeper,
    // on the notes above the thread.
    async function openNotes() {
      await openThread(finished)
      await press(thread)
      await press(page.getByRole('dialog').getByRole('button', { name: 'Notes' }))
      await notes.waitFor()
    }

    await openNotes()
    await reload()
    await notes.waitFor()
    await page.goBack()
    await thread.waitFor()
    await page.goForward()
    // The page's own button must go back like the browser does, rather than add the thread as a
    // new entry. The depth would then be more than 0.
    await press(notes)
    await thread.waitFor()
    await expect.poll(depth).toBe(0)

    await press(thread)
    await press(page.getByRole('dialog').getByRole('button', { name: 'Project terminal' }))
    const terminal = page.getByRole('group', { name: 'Terminal keys' })
    await terminal.waitFor()
    await page.goBack()
    await thread.waitFor()
    await page.goForward()
    await terminal.waitFor()
    await page.goBack()
    await thread.waitFor()
    // A single step from the thread must reach the home page, so none of the visits to the notes
    // and the terminal may have left an entry behind.
    await page.goBack()
    await home.waitFor()
    await reload()
    await home.waitFor()

    // Tap the back button faster than the browser can go back. None of the taps may leave the app.
    await openNotes()
    // The clicks run in one go inside the page, because separate clicks from the test would leave
    // time between them. Two of the four already lead home, from the notes to the thread and from
    // there to the list, so the other two must do nothing.
    await page.evaluate(() => {
      const back = document.querySelector<HTMLElement>('.m-back')!
      for (let tap = 0; tap < 4; tap += 1) back.click()
    })
    await home.waitFor()
    await openThread(finished)
    await press(thread)
    await press(page.getByRole('dialog').getByRole('button', { name: 'Rename' }))
    await page.getByRole('textbox', { name: 'Rename' }).fill('A walk')
    await page.keyboard.press('Enter')
    await page.getByRole('heading', { name: 'A walk' }).first().waitFor()
    // Going back must close this dialog first, and then lead straight home. The rename dialog,
    // which is already closed, must not cost another step.
    await press(thread)
    await page.getByRole('dialog').waitFor()
    await page.goBack()
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await page.goBack()
    await home.waitFor()

    const shortLived = await world.addThread({ title: 'Short-lived', prompt: 'Hello' })
    await openThread(shortLived)
    await page.locator('[data-user-message]', { hasText: 'Hello' }).waitFor()
    await settle({ code: false })
    // Nobody taps anything here. When the open thread is deleted, its page must give way to the
    // home page by itself.
    await world.command(shortLived, { kind: 'delete' })
    await home.waitFor()

    // Going back closes a dialog first, then returns to the parent page in the settings, and only then leaves
    // them.
    const newTheme = page.getByRole('button', { name: 'New theme' })
    const editor = page.getByRole('dialog', { name: 'Custom theme' })
    await page.keyboard.press('Control+,')
    await press(page.getByRole('button', { name: /^Appearance/ }))
    await press(page.getByRole('button', { name: /^Theme/ }))
    await press(newTheme)
    await editor.waitFor()
    await page.goBack()
    await editor.waitFor({ state: 'detached' })
    await newTheme.waitFor()

    // Going back with unsaved text must ask first, every time.
    const question = page.getByRole('alertdialog')
    // The depth without the editor. Opening the editor adds one entry, and discarding its text
    // must remove exactly that one.
    const below = await depth()
    await press(newTheme)
    await editor.getByRole('textbox', { name: /^Name/ }).fill('Dusk')
    await expect.poll(depth).toBe(below + 1)
    // The first step back asks, the second closes the question, and the third asks again. The
    // depth stays at `below + 1` throughout: the browser leaves the editor's entry each time, so
    // the app has to restore it for the next step to be caught too.
    for (const isAsked of [true, false, true]) {
      await page.goBack()
      await question.waitFor({ state: isAsked ? 'visible' : 'detached' })
      await expect.poll(depth).toBe(below + 1)
    }
    await press(question.getByRole('button', { name: 'Discard' }))
    await editor.waitFor({ state: 'detached' })
    await expect.poll(depth).toBe(below)
    await page.goBack()
    await page.getByRole('heading', { name: 'This device' }).waitFor()

    // Phones unload pages in the background, for example while the user copies a key from another app. The
    // settings must stay open.
    const theme = page.getByRole('button', { name: /^Theme/ })
    await press(page.getByRole('button', { name: /^Appearance/ }))
    await theme.waitFor()
    await reload()
    await theme.waitFor()
    // The reload must also keep the entries below this page: one step leads to the start of the
    // settings, and the next one home.
    await page.goBack()
    await page.getByRole('heading', { name: 'This device' }).waitFor()
    await page.goBack()
    await home.waitFor()
  },
)

journey(
  "a tablet's back button closes dialogs first, and its status bar covers no buttons",
  { on: ['tablet'] },
  async ({ page, press }) => {
    const insets = { top: 24, topMax: 24, bottom: 20, bottomMax: 20 }
    // The safe area is set through the DevTools protocol, which Playwright only offers for
    // Chromium.
    const session = await page.context().newCDPSession(page)
    await session.send('Emulation.setSafeAreaInsetsOverride', { insets })
    const top = async (name: string) =>
      (await page.getByRole('button', { name, exact: true }).boundingBox())?.y
    // The status bar takes the upper 24 pixels, so the button may start at 24 at the earliest. A
    // button that isn't drawn yet has no position, which fails the check and leads to another try.
    await expect.poll(() => top('Command palette')).toBeGreaterThanOrEqual(24)

    await press(page.getByRole('button', { name: 'Settings', exact: true }))
    const language = page.getByRole('button', { name: /Language/ }).first()
    await press(language)
    const languages = page.getByRole('dialog', { name: 'Language' })
    await languages.waitFor()
    await page.goBack()
    await languages.waitFor({ state: 'detached' })
    await page.goBack()
    await language.waitFor({ state: 'detached' })
    await page.getByRole('button', { name: 'Command palette' }).waitFor()
  },
)

journey(
  'a settings page says that the host is unreachable, and loads once it is back',
  { on: ['browser'], expectedErrors: [/Failed to load resource|WebSocket/] },
  async ({ page, press, restartHost }) => {
    await page.keyboard.press('Control+,')
    const audio = page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name: 'Audio' })
    await audio.waitFor()
    // Opens the page for the first time while the host is down, so that it has nothing loaded that
    // it could show instead of the message.
    await restartHost(async () => {
      await press(audio)
      await page.locator('[data-settings-scroll-area]').getByText("The host can't be reached.").waitFor()
    })
    // The test doesn't press anything to try again, so the page has to load its settings on its
    // own.
    await page.locator('[data-settings-anchor^="audio."]').first().waitFor()
  },
)

journey(
  "notifies the user when a thread that isn't visible asks something or finishes",
  { on: ['desktop'] },
  async (app) => {
    const { page, press, world } = app
    // Wait until the threads are shown. The window only loads them once it gets the host's events, which cause
    // the notifications.
    await page.getByText(world.threads.finished.title).first().waitFor()
    // Replace the system's notifications, because a test can neither read nor click them.
    await page.evaluate(() => {
      // This must be a plain function, since arrow functions can't be called with `new`. `this` is
      // the object that the app gets, so an `onclick` that the app sets on it can be called from
      // `shown` later.
      const shown: object[] = []
      function Notification(this: object, title: string, options: object) {
        shown.push(Object.assign(this, { title, close() {} }, options))
      }
      Object.assign(window, { shown, Notification })
    })
    // Passed as a string, because `shown` is a global of the page that TypeScript doesn't know
    // here.
    const shown = () => page.evaluate('shown.map(({ title, body }) => `${title}: ${body}`)')
    // Waits until this thread needs approval before the next one starts, which settles the order
    // of the two notifications below.
    await world.addThread({ title: 'Hours', prompt: 'Edit docs/hours.md', until: 'needs_approval' })
    await world.addThread({ title: 'Greeting', prompt: scripted('Hello', { say: 'Good morning.' }) })
    await expect.poll(shown).toEqual(['Hours: Needs your approval · bakery', 'Greeting: Finished · bakery'])

    // Index 1 is the notification of `Greeting`. A click on it opens that thread, and thereby
    // leaves the settings.
    const pressNotification = () => page.evaluate('shown[1].onclick()')

    // Every way out of the settings must ask before it discards what the user has typed.
    const button = (name: string) => page.getByRole('button', { name, exact: true })
    const question = page.getByRole('alertdialog')
    await page.keyboard.press('Control+,')
    await press(button('Hosts'))
    await press(button('SSH'))
    const machine = page.getByRole('combobox', { name: 'Machine' })
    await machine.fill('me@attic')
    // Tries another settings page, the button back to the app, and the notification. Each attempt
    // is cancelled, so the next one starts on the same page with the text still in place.
    for (const leave of [() => press(button('Git')), () => press(button('Back to app')), pressNotification]) {
      await leave()
      await press(question.getByRole('button', { name: 'Cancel' }))
      expect(await machine.inputValue()).toBe('me@attic')
    }
    await press(button('MCP servers'))
    await press(question.getByRole('button', { name: 'Discard' }))
    await press(button('Add server').first())
    const dialog = page.getByRole('dialog')
    await dialog.getByRole('textbox', { name: 'Name' }).fill('Weather')
    // A notification can also be clicked while a dialog is open. Cancelling must keep both the
    // dialog and its text.
    await pressNotification()
    await press(question.getByRole('button', { name: 'Cancel' }))
    expect(await dialog.getByRole('textbox', { name: 'Name' }).inputValue()).toBe('Weather')

    // When the user cancels the question about unsaved text, the dialog with that text must get the focus back.
    await page.keyboard.press('Control+K')
    await press(page.getByRole('dialog', { name: 'Search' }).getByRole('option', { name: /^Hours/ }))
    await press(question.getByRole('button', { name: 'Cancel' }))
    await question.waitFor({ state: 'detached' })
    await dialog.locator(':focus').waitFor()
    // Escape would close the dialog, so it has to ask as well.
    await page.keyboard.press('Escape')
    await press(question.getByRole('button', { name: 'Cancel' }))

    // Now the text is given up: the click must lead to the thread's answer, and the dialog must be
    // gone.
    await pressNotification()
    await press(question.getByRole('button', { name: 'Discard' }))
    await page.getByText('Good morning.').last().waitFor()
    await dialog.waitFor({ state: 'detached' })
  },
)

journey(
  'a finished thread that was opened on one device is marked as read on all devices',
  {},
  async ({ world, openThread }) => {
    const { finished } = world.threads
    // Asks the host instead of reading the window, because the other devices depend on what the
    // host has stored.
    const status = async () =>
      (await world.client.get<ThreadSnapshot>(`/api/threads/${finished.id}/history`)).thread.status
    // If the thread had another status from the start, the check after opening it would prove
    // nothing.
    expect(await status()).toBe('finished')
    await openThread(finished)
    await expect.poll(status).not.toBe('finished')
  },
)

journey(
  'a panel is docked under the panes, resized and undocked',
  {
    on: ['desktop'],
    viewport: { width: 1500, height: 900 },
  },
  async ({ page, world, openThread }) => {
    await openThread(world.threads.finished)
    await page.getByRole('main').getByRole('textbox').click()
    await page.keyboard.press('Control+Shift+G')
    const main = page.getByRole('main')
    const tab = page.getByRole('button', { name: 'Notes', exact: true })
    // This point lies near the lower edge and right of the middle, so the panel is docked below,
    // in the right half.
    await dropOn(page, tab, main, { x: 0.75, y: 0.95 }, '.border-accent:text("Right")')
    const dock = page.getByRole('region', { name: 'Notes' }).filter({ has: page.getByLabel('Move Notes') })
    // The window is 900 pixels high, so a top edge beyond 590 means that the panel lies under the
    // panes and not beside them.
    await expect.poll(async () => (await box(dock)).y).toBeGreaterThan(590)
    // Measured while both sides are equally wide, so `half * 2` is the whole width. With a `half`
    // of 600, the dock could grow to 1200 - 240 = 960. The precision of -1 below accepts a
    // difference of less than 5 pixels.
    const half = (await box(dock)).width
    await page.getByRole('separator', { name: 'Resize split' }).first().press('End')
    // The other side of the split must keep enough room for its own buttons.
    await expect.poll(async () => (await box(dock)).width).toBeCloseTo(half * 2 - 240, -1)
    // The handle keeps its name when the panel is docked below, but changes the height there, so
    // it takes an arrow key that points up.
    await page.getByRole('separator', { name: 'Resize right panel' }).press('ArrowUp')
    await expect.poll(async () => (await box(dock)).height).toBe(324)
    await dock.getByRole('button', { name: 'Close Notes' }).click()
    await dock.waitFor({ state: 'detached' })
  },
)

journey(
  'shows pull requests and schedules in a narrow desktop window',
  { on: ['desktop'], viewport: { width: 700, height: 800 } },
  async ({ page, press }) => {
    // At this width, both pages are opened through the `More` menu.
    const open = async (name: string) => {
      await press(page.getByRole('button', { name: 'More', exact: true }))
      await press(page.getByRole('button', { name, exact: true }))
    }
    await open('Pull requests')
    await page.getByText('There are no pull requests.').waitFor()
    await page.getByRole('button', { name: 'Filter pull requests' }).waitFor()
    await page.goBack()
    await open('Schedules')
    await page.getByRole('button', { name: 'New schedule' }).waitFor()
  },
)

journey(
  'closes the panel in a narrow window when the user opens a thread',
  { on: ['browser', 'desktop'], viewport: { width: 960, height: 700 } },
  async (app) => {
    const { page, press, world } = app
    // Matches the panel only while it covers the thread and is shown. Waiting for `detached`
    // therefore also succeeds if the element stays in the page but loses one of these attributes.
    const panel = page.locator('[data-quorvane-panel][data-overlay][data-shown]')
    // Matches the message field only while it has the focus, so waiting for it checks that the
    // user can type right away.
    const writing = page.getByRole('textbox', { name: 'Message', exact: true }).and(page.locator(':focus'))
    await app.openThread(world.threads.finished)
    await openThreadTool(app, 'Changes')
    await panel.waitFor()
    await page.keyboard.press('Control+Shift+O')
    await panel.waitFor({ state: 'detached' })
    await writing.waitFor()

    // The same must hold when the panel was opened from a button in the thread, and the next
    // thread is chosen in the search.
    await press(page.getByRole('button', { name: /^Review changes in bakery/ }).first())
    await panel.waitFor()
    await page.keyboard.press('Control+K')
    await page.getByRole('dialog', { name: 'Search' }).getByRole('combobox').fill(world.threads.done.title)
    await press(page.getByRole('option', { name: world.threads.done.title }).first())
    await panel.waitFor({ state: 'detached' })
    await writing.waitFor()
  },
)
