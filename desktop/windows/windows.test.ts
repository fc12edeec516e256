/*
 * Starts a fresh desktop for a test, acts in its windows through Playwright, and checks the result
 * from outside: by the list of pages, the events that a page has heard, the browser's own window
 * data, and the files in the data directory. Code given to `evaluate` runs inside a page and calls
 * `shell` there. A page has to `listen` to an event before `heard` can return it, and a reload
 * ends that listening. What the shell does in its own time is polled, while a plain `expect`
 * demands that the effect is there once the call has been answered.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { procedureInvocation } from '../../renderer/contracts/procedures/catalogue.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { ShellHost } from '../../renderer/contracts/shell/shellHost.ts'
import type { SideChatEntry } from '../../renderer/contracts/shell/sideChat.ts'
import { connectToDesktop, nextWindow } from '../testing/connectToDesktop.ts'
import { heard, listen, startTestDesktop, type TestDesktop } from '../testing/startTestDesktop.ts'

/**
 * Exists in the pages, not in the test process. The declaration lets the callbacks for `evaluate`
 * compile. Such a callback can't see the test's variables, so values like a thread id are passed
 * as its argument.
 */
declare const shell: ShellHost

/**
 * Shared by the helpers and the tests. The crash test replaces its `context` and `page` after it
 * has connected again, so read them from here at the time of use and don't keep copies.
 */
let test: TestDesktop
beforeEach(async () => void (test = await startTestDesktop()))
afterEach(() => test.stop())

/**
 * Asks from the main window. The title follows from the id, so thread 'a' gets the title 'About
 * a', which the first test expects back.
 */
const openThread = (threadId: string) =>
  test.page.evaluate((id) => shell.openThreadWindow({ threadId: id, title: `About ${id}` }), threadId)
/**
 * Yields undefined as long as the page has heard nothing, so a poll simply tries again.
 */
const lastHeard = async (page: Page, name: Parameters<typeof heard>[1]) => (await heard(page, name)).at(-1)

/**
 * Makes a call that closes a window, and waits until it has closed. Ignores errors, because a page never gets
 * the answer to a call that closes its own window.
 */
const untilClosed = (page: Page, act: () => Promise<unknown>) =>
  Promise.all([page.waitForEvent('close'), act().catch(() => undefined)])

/**
 * Finds the browser window that holds this page. The bounds are a snapshot, so a caller that waits
 * for a change has to call this again. The session can then change the window by its `windowId`.
 */
async function frameOf(page: Page) {
  const session = await page.context().newCDPSession(page)
  return { session, ...(await session.send('Browser.getWindowForTarget')) }
}

// Covers the life of thread windows: opening, the list of threads that have one, and both ways to
// close them.
it('opens one window per thread, and reports which threads have one', async () => {
  await listen(test.page, 'onThreadWindowsChanged')
  // Both requests for thread 'a' run at the same time, so the second one arrives before the first
  // window is ready. They must share one window: the count below is 3, for the main window, 'a'
  // and 'b'.
  const first = await nextWindow(test.context, () => Promise.all([openThread('a'), openThread('a')]))
  const second = await nextWindow(test.context, () => openThread('b'))
  expect(test.context.pages()).toHaveLength(3)
  expect(await first.evaluate(async () => [shell.windowKind, await shell.getThreadWindowInfo()])).toEqual([
    'thread',
    { threadId: 'a', title: 'About a' },
  ])
  expect(await lastHeard(test.page, 'onThreadWindowsChanged')).toEqual({ threadIds: ['a', 'b'] })

  // One window is closed by the main window and the other by its own page. Both ways must take the
  // thread off the list.
  await untilClosed(first, () => test.page.evaluate(() => shell.closeThreadWindow('a')))
  await untilClosed(second, () => second.evaluate(() => close()))
  await expect.poll(() => lastHeard(test.page, 'onThreadWindowsChanged')).toEqual({ threadIds: [] })
  // Without a window for the thread there is nothing to focus, and the call says so with false
  // instead of failing.
  expect(await test.page.evaluate(() => shell.focusThreadWindow('a'))).toBe(false)
})

it.each(['microphone', 'camera'] as const)('grants the page access to the %s', async (name) => {
  const state = () =>
    test.page.evaluate(async (device) => (await navigator.permissions.query({ name: device })).state, name)
  await expect.poll(state).toBe('granted')
})

it('opens several windows at once', async () => {
  // The three requests overlap, so none may take over a window that was meant for another. The
  // count of 4 includes the main window.
  await Promise.all(['a', 'b', 'c'].map(openThread))
  await expect.poll(() => test.context.pages().length).toBe(4)
})

it('opens a window at the last position, but within the screen, and the next window slightly offset', async () => {
  const placeOf = async (page: Page) => {
    const { left, top } = (await frameOf(page)).bounds
    return { left: left!, top: top! }
  }
  const open = (threadId: string) => nextWindow(test.context, () => openThread(threadId))
  const first = await open('a')
  // 5000 lies far to the right of the screen. The file must hold this value as it is, which shows
  // that the position is corrected when a window opens and not when it is saved.
  await setBounds(first, { left: 5000, top: 60, width: 700 })
  await expect.poll(savedPlace).toMatchObject({ left: 5000 })
  // With this window gone, the next one takes the saved place itself. An open window would shift
  // it, as `beside` shows further down.
  await untilClosed(first, () => first.evaluate(() => close()))

  const again = await open('b')
  await expect.poll(() => placeOf(again)).toMatchObject({ top: 60 })
  const place = await placeOf(again)
  // The left edge has been moved back onto the screen, while the top edge, which was fine, has
  // stayed at 60.
  expect(place.left).toBeLessThan(await again.evaluate(() => screen.availWidth))
  const beside = await open('c')
  // `again` is still open, so the new window moves 32 pixels right and down in order not to cover
  // it exactly. From left 100 and top 60, it would come to 132 and 92.
  await expect.poll(() => placeOf(beside)).toEqual({ left: place.left + 32, top: place.top + 32 })
  await setBounds(beside, { width: 640 })
  // The new width is saved, but with the place of `again`, not with the shifted place of `beside`.
  // If the shift were saved too, windows would wander by 32 pixels from one opening to the next.
  await expect.poll(savedPlace).toMatchObject({ ...place, width: 640 })

  async function setBounds(page: Page, bounds: object) {
    const { session, windowId } = await frameOf(page)
    await session.send('Browser.setWindowBounds', { windowId, bounds })
  }
  // Until the file exists, this yields undefined, which doesn't match the expected object, so the
  // poll goes on.
  async function savedPlace() {
    return JSON.parse(await readFile(join(test.dataDir, 'window-bounds.json'), 'utf8').catch(() => '{}'))
      .thread
  }
})

it('restores the minimised browser window when a new tab should be shown', async () => {
  // The type of a payload depends on the procedure's name. For a union of two names TypeScript
  // can't match them up, hence the cast.
  const call = (name: 'browserExtractToWindow' | 'browserCreateTab', payload: object[]) =>
    test.page.evaluate((each) => shell.invokeProcedure(each), procedureInvocation(name, payload as never))
  const browser = await nextWindow(test.context, () => call('browserExtractToWindow', []))
  const { session, windowId } = await frameOf(browser)
  const state = async () => (await frameOf(browser)).bounds.windowState
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } })
  // A tab that is created in the background must leave the window minimised. The state is read
  // without a poll, so a wrongly restored window would show at once.
  await call('browserCreateTab', [{ activate: false }])
  expect(await state()).toBe('minimized')
  await call('browserCreateTab', [{ reveal: true }])
  expect(await state()).toBe('normal')
})

it('lets a page stop its window from closing', async () => {
  const window = await nextWindow(test.context, () => openThread('a'))
  // Chromium asks before it leaves a page only if the user has interacted with that page. Without
  // this click, the dialog wouldn't appear.
  await window.click('body')
  // The listener objects just once. Otherwise, it would also hold up the `close()` at the end of
  // the test.
  await window.evaluate(() =>
    addEventListener('beforeunload', (event) => event.preventDefault(), { once: true }),
  )
  // By default, Playwright closes a page without running its `beforeunload` handlers, so the
  // option is needed. The wait for the dialog starts first, so that the event can't be missed.
  await Promise.all([window.waitForEvent('dialog'), window.close({ runBeforeUnload: true })])
  expect(await window.evaluate(() => shell.getThreadWindowIds())).toEqual(['a'])
  await untilClosed(window, () => window.evaluate(() => close()))
})

it('moves a side chat to a window and back with its draft, and keeps it when its window is closed', async () => {
  const source = { id: 'source' } as Thread
  const entry: SideChatEntry = {
    id: 'chat',
    source,
    title: 'Aside',
    context: null,
    prompt: 'Why',
    autoStart: false,
  }
  // The state as the main window last heard it: the side chat in its panel, and the ids of those
  // that have moved to a window.
  const state = () => lastHeard(test.page, 'onWindowPanelState')
  const moveOut = (request: SideChatEntry & { appendText?: string }) =>
    nextWindow(test.context, () => test.page.evaluate((each) => shell.openSideChatWindow(each), request))
  await test.page.evaluate((each) => shell.openSideChatPanel(each), entry)
  // The panel must survive a reload. The page has to listen anew afterwards, and as nothing else
  // happens before the check, a new listener must get the current state without waiting for a
  // change.
  await test.page.reload()
  await listen(test.page, 'onWindowPanelState')
  expect(await state()).toMatchObject({ panel: entry, detachedIds: [] })

  // The new draft replaces 'Why'. The text to append isn't part of the window's info, but arrives
  // separately as input for the composer with the id 'side-chat:chat'.
  const window = await moveOut({ ...entry, prompt: 'Why so', appendText: 'Quoted' })
  expect(await state()).toMatchObject({ panel: null, detachedIds: ['chat'] })
  expect(await window.evaluate(() => shell.getSideChatWindowInfo())).toEqual({ ...entry, prompt: 'Why so' })
  await listen(window, 'onWindowPanelState')
  expect(await lastHeard(window, 'onWindowPanelState')).toMatchObject({
    composerInput: { composerId: 'side-chat:chat', text: 'Quoted' },
  })

  // The window closes itself with this call and hands over its latest draft, which the panel must
  // then show.
  await untilClosed(window, () =>
    window.evaluate(() => shell.attachSideChatWindow({ prompt: 'Why so slow' })),
  )
  await expect.poll(state).toMatchObject({ panel: { id: 'chat', prompt: 'Why so slow' }, detachedIds: [] })

  const again = await moveOut(entry)
  // Binds the side chat to a thread. From here on, closing its window doesn't bring the chat back
  // to the panel, but its thread id stays in the list.
  await again.evaluate(() => shell.bindSideChatThread({ prompt: 'Sent', threadId: 'child' }))
  expect(await test.page.evaluate(() => shell.getSideChatThreadIds())).toEqual(['child'])
  await again.close()
  await expect.poll(state).toMatchObject({ panel: null, detachedIds: [], threadIds: ['child'] })
})

it('holds messages from the quick composer until the main window is ready', async () => {
  // The shortcut differs by platform. For a platform that isn't listed, the lookup yields
  // undefined and `pressChord` uses its fallback.
  const chord = { darwin: 'Meta+Shift+Space', win32: 'Control+Alt+Space' }[process.platform as string]
  const pressChord = () => test.page.keyboard.press(chord ?? 'Control+Shift+Space')
  // The main window reports that it is ready and is then reloaded. The reload must cancel that
  // report, or the launch would go to a page that isn't ready for it.
  await test.page.evaluate(() => shell.notifyQuickComposerMainReady())
  await test.page.reload()
  await listen(test.page, 'onQuickComposerSubmit')
  const quick = await nextWindow(test.context, pressChord)
  await listen(quick, 'onQuickComposerShown')
  await listen(quick, 'onQuickComposerDismissRequested')

  const launch = { projectId: 'project', input: { prompt: 'Go' } }
  await quick.evaluate((each) => shell.submitQuickComposer(each), launch)
  // The answer isn't used. The call gives a launch that was passed on too early the time to
  // arrive, so that the empty list below means something.
  await test.page.evaluate(() => shell.getThreadWindowIds())
  expect(await heard(test.page, 'onQuickComposerSubmit')).toEqual([])
  await test.page.evaluate(() => shell.notifyQuickComposerMainReady())
  expect(await heard(test.page, 'onQuickComposerSubmit')).toEqual([launch])

  // For a visible composer, the toggle merely asks its page to dismiss itself. The window is
  // minimised when the page answers with `dismissQuickComposer`.
  await test.desktop.toggleQuickComposer()
  await expect.poll(() => heard(quick, 'onQuickComposerDismissRequested')).toHaveLength(1)
  await quick.evaluate(() => shell.dismissQuickComposer())
  expect((await frameOf(quick)).bounds.windowState).toBe('minimized')

  const suspend = (suspended: boolean) =>
    test.page.evaluate(
      (call) => shell.invokeProcedure(call),
      procedureInvocation('setGlobalShortcutsSuspended', [{ suspended }]),
    )
  // The first press must have no effect, and the second must show the window again. If both
  // worked, the second would ask for another dismissal, and the last check would count 2 instead
  // of 1.
  await suspend(true)
  await pressChord()
  await suspend(false)
  await pressChord()
  await expect.poll(() => heard(quick, 'onQuickComposerShown')).toHaveLength(1)
  expect((await frameOf(quick)).bounds.windowState).toBe('normal')
  expect(await heard(quick, 'onQuickComposerDismissRequested')).toHaveLength(1)
})

it('closes all windows when the main one closes, keeps their data, and reopens the main one where it was', async () => {
  const other = await nextWindow(test.context, () => openThread('a'))
  const lastWords = procedureInvocation('dbSetState', ['last-words', 'Kept'])
  // Saves a value while the window is closing. The shell must still accept and store this call,
  // although the main window is closing as well.
  await other.evaluate((call) => addEventListener('pagehide', () => shell.invokeProcedure(call)), lastWords)
  await test.page.evaluate(() => localStorage.setItem('draft', 'Unsent'))
  const { session, windowId } = await frameOf(test.page)
  const bounds = { left: 120, top: 80, width: 900, height: 700 }
  await session.send('Browser.setWindowBounds', { windowId, bounds })
  // Waits until the new width is in the file. Closing earlier could lose the bounds that the
  // reopened window should have.
  await expect
    .poll(() => readFile(join(test.dataDir, 'window-bounds.json'), 'utf8').catch(() => ''))
    .toContain('900')
  // Browsers let a script close a window that no script has opened only while it has a single
  // history entry. This adds a second one, and `close()` must work nonetheless.
  await test.page.evaluate(() => history.pushState(null, ''))
  await untilClosed(other, () => test.page.evaluate(() => close()))

  await test.desktop.show()
  const { page } = await connectToDesktop(test.dataDir)
  expect((await frameOf(page)).bounds).toMatchObject(bounds)
  // The page's storage has survived, but the thread window doesn't come back after an ordinary
  // closing. After a crash it does, as the next test shows.
  expect(await page.evaluate(async () => [localStorage.draft, await shell.getThreadWindowIds()])).toEqual([
    'Unsent',
    [],
  ])
  expect(
    await page.evaluate(
      (call) => shell.invokeProcedure(call),
      procedureInvocation('dbGetState', ['last-words']),
    ),
  ).toBe('Kept')
})

it('reopens the windows when the browser crashes, but gives up if it crashes again', async () => {
  const crash = async () => {
    const browser = test.context.browser()!
    const session = await browser.newBrowserCDPSession()
    // Listens before the crash, so that the event can't be missed. The command itself isn't
    // awaited, as the browser may be gone before it can answer, and its failure is ignored.
    const gone = new Promise((resolve) => browser.once('disconnected', resolve))
    session.send('Browser.crash').catch(() => undefined)
    await gone
  }
  // This window is closed before the crash, so it must not return with the others.
  const closed = await nextWindow(test.context, () => openThread('closed'))
  await nextWindow(test.context, () => openThread('a'))
  await untilClosed(closed, () => closed.evaluate(() => close()))

  await crash()
  // The browser needs time to start again, so this tries to connect for up to 20 seconds.
  const { context, page } = await vi.waitFor(() => connectToDesktop(test.dataDir), 20_000)
  // `crash` takes the browser from `test.context`. Without the new context, the second crash would
  // be sent to the browser that is already gone.
  Object.assign(test, { context, page })
  await expect.poll(() => page.evaluate(() => shell.getThreadWindowIds())).toEqual(['a'])
  await expect.poll(() => context.pages().length).toBe(2)
  expect(test.onWindowsLost).not.toHaveBeenCalled()

  // After the second crash, the shell must report the loss exactly once and not open another
  // window.
  await crash()
  await expect.poll(() => test.onWindowsLost.mock.calls).toHaveLength(1)
  expect(test.desktop.hasWindow()).toBe(false)
})
