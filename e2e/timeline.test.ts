/*
 * Drives a running app through its conversation view and checks what a user sees while scrolling,
 * copying, searching, reverting and sending. Most scroll tests share one pattern: turn the wheel,
 * poll the distance from the end, take a row with `rowAtRest`, and record that row with
 * `watchFrames` while something changes. `drift` then turns the recorded frames into a single
 * number that must stay within one pixel. Prompts sent through `world` reach a thread without the
 * composer, so a test can change a conversation that is scrolled away or hidden. State that
 * changes over time is polled, and plain assertions are kept for what must already be true.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Locator } from 'playwright-core'
import { expect } from 'vitest'
import {
  conversationShown,
  distanceFromEnd,
  rowAtRest,
  SCROLLER,
  watchFrames,
  type Frame,
} from './harness/conversationView.ts'
import { journey } from './harness/journey.ts'
import { paneOf } from './steps/panes.ts'
import { scripted } from './world/world.ts'

/** Returns a prompt whose answer grows by one paragraph at a time. */
function slowAnswer(paragraphs: number, label: string): string {
  // Pairs each paragraph with a pause and flattens the pairs later. Two paragraphs give four
  // steps: say, wait, say, wait.
  const steps = Array.from({ length: paragraphs }, (_, index) => [
    { say: `Paragraph ${index + 1}.\n\n` },
    { wait: 60 },
  ])
  // JSON escapes the line breaks inside the paragraphs, so the prompt has exactly two lines: the
  // label and the script.
  return `${label}\nscript ${JSON.stringify(steps.flat())}`
}

/** How far the watched row has moved, in pixels. */
function drift(frames: Frame[]): number {
  // A frame in which the row is missing counts as infinitely far away. If the row vanishes for a
  // single frame, the result is Infinity, and if it is missing in all of them, NaN. Both fail the
  // check for at most one pixel.
  const tops = frames.map(({ top }) => top ?? Infinity)
  // Compares the extremes, not the first and last frame, so a jump that is corrected again still
  // counts. Tops of 120, 135 and 120 give 15.
  return Math.max(...tops) - Math.min(...tops)
}

journey(
  'a conversation follows new output until the user scrolls up',
  { on: ['browser', 'desktop'] },
  async ({ page, press, world, openThread }) => {
    const thread = await world.addThread({ title: 'Long one', prompt: 'many 60', trusted: true })
    await openThread(thread)
    await conversationShown(page)
    // Not polled on purpose: a conversation must already be at its end when it is first shown.
    expect(await distanceFromEnd(page)).toBe(0)

    await world.prompt(thread, slowAnswer(30, 'First'))
    await expect.poll(() => distanceFromEnd(page)).toBe(0)

    // Wheel events go to whatever is under the pointer, so the pointer must be over the scroller
    // first.
    await page.locator(SCROLLER).hover()
    await page.mouse.wheel(0, -700)
    // The wheel asks for 700 pixels. Waiting for more than 600 proves that the view has left the
    // end, with some room for rounding and layout.
    await expect.poll(() => distanceFromEnd(page)).toBeGreaterThan(600)
    // The row is determined before the second prompt is sent, so that the recording covers the
    // whole growth of the answer.
    const stop = await watchFrames(page, await rowAtRest(page))
    await world.prompt(thread, slowAnswer(30, 'Second'))
    const frames = await stop()
    // Proves that output really arrived during the recording. Without growth, a drift of 0 would
    // say nothing.
    expect(frames.at(-1)!.height).toBeGreaterThan(frames[0]!.height)
    expect(drift(frames)).toBeLessThanOrEqual(1)

    await press(page.getByRole('button', { name: 'Scroll to latest' }))
    await expect.poll(() => distanceFromEnd(page)).toBe(0)
  },
)

journey('restores the scroll position and draft of a thread that is opened again', {}, async (app) => {
  const { page, world, openThread, enterComposer } = app
  const { finished } = world.threads
  const long = await world.addThread({ title: 'Long one', prompt: 'many 60', trusted: true })
  const pane = paneOf(page, long)
  await openThread(long)
  await conversationShown(page)
  // Keeps a handle to this very element, to find out later whether the same one comes back.
  const scroller = await page.locator(SCROLLER).elementHandle()
  await page.locator(SCROLLER).hover()
  await page.mouse.wheel(0, -250)
  await expect.poll(() => distanceFromEnd(page)).toBeGreaterThan(200)
  const row = await rowAtRest(page)
  // Both the row and the exact distance are noted, because the thread must return to the same row
  // and to the same pixel.
  const place = await distanceFromEnd(page)
  await (await enterComposer()).fill('For the long one')

  await openThread(finished)
  await conversationShown(page)
  // The pane has to be out of sight before the second draft is typed, so that the text goes to the
  // finished thread.
  await pane.waitFor({ state: 'hidden' })
  await (await enterComposer()).fill('For the finished one')

  await openThread(long)
  await pane.waitFor()
  // Recording starts as soon as the pane is visible, so a view that first appears elsewhere and
  // then jumps into place fails the drift check below.
  const stop = await watchFrames(page, row)
  await expect.poll(() => distanceFromEnd(page)).toBe(place)
  expect(await rowAtRest(page)).toBe(row)
  expect(drift(await stop())).toBeLessThanOrEqual(1)
  // Compares by identity: an equal but newly built scroller would fail. The thread must come back
  // with the elements it had.
  expect(await scroller!.evaluate((left, now) => left === document.querySelector(now), SCROLLER)).toBe(true)
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })
  expect(await editor.innerText()).toBe('For the long one')
  // Typed without a click, so this only works if the message box has the focus again and the caret
  // is at the end of the draft.
  await page.keyboard.type('!')
  await expect.poll(() => editor.innerText()).toBe('For the long one!')

  // A conversation that changes while it is hidden must show the changes when it is opened again.
  await openThread(finished)
  await expect.poll(() => editor.innerText()).toBe('For the finished one')
  await world.prompt(long, scripted('Go on', { say: 'The newest word' }))
  // Unlike the switch above, which only had to hide the pane, new output in a hidden thread must
  // remove its elements from the page. Opening the thread then builds them anew.
  await pane.waitFor({ state: 'detached' })
  await openThread(long)
  await pane.waitFor()
  await conversationShown(page)
  // The draft must outlive the removed pane.
  expect(await editor.innerText()).toBe('For the long one!')

  await openThread(finished)
  // Makes sure that the thread is in the background before it is deleted. Deleting it must then
  // remove the pane as well.
  await pane.waitFor({ state: 'hidden' })
  await world.command(long, { kind: 'delete' })
  await pane.waitFor({ state: 'detached' })
})

journey(
  'restores the scroll position of a conversation after a reload',
  { on: ['browser', 'phone'] },
  async (app) => {
    const { page, world, openThread, reload } = app
    await openThread(await world.addThread({ title: 'Long one', prompt: 'many 60', trusted: true }))
    await conversationShown(page)
    await page.locator(SCROLLER).hover()
    await page.mouse.wheel(0, -900)
    await expect.poll(() => distanceFromEnd(page)).toBeGreaterThan(800)
    const row = await rowAtRest(page)
    await reload()
    await conversationShown(page)
    expect(await rowAtRest(page)).toBe(row)

    await page.locator(SCROLLER).hover()
    // Further than the 900 pixels scrolled up before, so the view stops at the end.
    await page.mouse.wheel(0, 2000)
    await expect.poll(() => distanceFromEnd(page)).toBe(0)
    // The row itself is not needed here. The call waits for the scrolling to settle, so that the
    // reload happens with the view at its final place.
    await rowAtRest(page)
    await reload()
    await conversationShown(page)
    expect(await distanceFromEnd(page)).toBe(0)
  },
)

journey(
  'copies a selection that is much longer than the screen, and the whole conversation',
  { on: ['browser'] },
  async (app) => {
    const { page, world, openThread } = app
    // Lets the page read and write the clipboard without a permission prompt, which nobody could
    // answer here.
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    await openThread(world.threads.long)
    await conversationShown(page)
    const answer = (turn: number) => page.locator(SCROLLER).getByText(`Step ${turn} is done`)
    // Turns the wheel once per attempt until the answer is in view, so `deltaY` must point towards
    // it: negative for up, positive for down.
    const scrollTo = async (turn: number, deltaY: number) => {
      await page.locator(SCROLLER).hover()
      await expect
        .poll(async () => {
          await page.mouse.wheel(0, deltaY)
          // Check that the answer is really in view. Answers just outside the view are rendered as well, and
          // a busy machine may scroll two steps at once.
          return answer(turn).evaluateAll(([found]) => {
            // An answer that is not rendered has no element. Its edges then default to 0, which
            // fails `top > 60`, and the scrolling goes on.
            const { top = 0, bottom = 0 } = found?.getBoundingClientRect() ?? {}
            return top > 60 && bottom < 660
          })
        })
        .toBe(true)
      await rowAtRest(page)
    }
    await scrollTo(5, -250)
    // Sets the start of the selection at the beginning of answer 5. That answer is scrolled far
    // out of view before the selection is extended.
    await answer(5).click({ position: { x: 1, y: 8 } })
    await scrollTo(40, 250)
    // Clicks further to the right than before, so that the selection includes the words "Step 40"
    // and not just the start of the line.
    await answer(40).click({ position: { x: 60, y: 8 }, modifiers: ['Shift'] })
    await page.keyboard.press('ControlOrMeta+C')
    const copiedTurns = async () => {
      const copied = await page.evaluate(() => navigator.clipboard.readText())
      // Reads the turn numbers in the order in which they were copied, so missing, repeated and
      // swapped answers all show up in the comparison.
      return [...copied.matchAll(/^Step (\d+)/gm)].map(([, turn]) => Number(turn))
    }
    // Turns 5 to 40 inclusive are 36 numbers: index 0 gives 5 and index 35 gives 40.
    expect(await copiedTurns()).toEqual(Array.from({ length: 36 }, (_, index) => index + 5))

    // Put the focus on a message by a click, then on the pane, as a click between two messages does.
    for (const enter of [() => answer(40).click(), () => page.locator('[data-pane-id]').focus()]) {
      await enter()
      // Replaces what was copied before. Otherwise the second round could pass with the text of
      // the first.
      await page.evaluate(() => navigator.clipboard.writeText(''))
      await page.keyboard.press('ControlOrMeta+A')
      await page.keyboard.press('ControlOrMeta+C')
      await expect.poll(copiedTurns).toEqual(Array.from({ length: 45 }, (_, index) => index + 1))
    }
  },
)

journey(
  'loads older history without moving the text, and frees the memory of earlier threads',
  {},
  async (app) => {
    const { page, world, openThread } = app
    await openThread(world.threads.finished)
    await conversationShown(page)
    // The handle refers to a WeakRef and not to the scroller, because a handle to the element
    // itself would keep it in memory. It must be taken before the next thread opens, while the
    // selector still finds this one.
    const left = await page.evaluateHandle(
      (selector) => new WeakRef(document.querySelector(selector)!),
      SCROLLER,
    )
    await openThread(await world.addThread({ title: 'Long one', prompt: 'many 700', trusted: true }))
    await conversationShown(page)
    // The promise assigns the real function at once. The empty one only gives the variable an
    // initial value.
    let release = () => {}
    const released = new Promise<void>((resolve) => (release = resolve))
    let isAsked = false
    // Holds back requests for older history until `release` is called, so that the recording can
    // start before the older items arrive. Later requests pass straight through.
    await page.route('**/history/items*', async (route) => {
      isAsked = true
      await released
      await route.continue()
    })

    await page.locator(SCROLLER).hover()
    await expect
      .poll(async () => {
        // Keeps scrolling up until the page asks for older items, however many turns of the wheel
        // that takes.
        await page.mouse.wheel(0, -600)
        return isAsked
      })
      .toBe(true)
    const stop = await watchFrames(page, await rowAtRest(page))
    const before = await page.locator(SCROLLER).evaluate((view) => view.scrollHeight)
    release()
    await expect
      .poll(() => page.locator(SCROLLER).evaluate((view) => view.scrollHeight))
      .toBeGreaterThan(before + 1000)
    // Waits for the view to settle before the recording stops, so that late corrections of the
    // position are recorded too.
    await rowAtRest(page)
    expect(drift(await stop())).toBeLessThanOrEqual(1)

    // A window that stays open for weeks must only keep the elements of the last few conversations.
    const { starred, failed, interrupted, inWorktree } = world.threads
    // Opens four more conversations, so that the first one is no longer among the recent ones.
    for (const thread of [starred, failed, interrupted, inWorktree]) {
      await openThread(thread)
      await conversationShown(page)
    }
    await expect
      .poll(async () => {
        // Requested on every attempt, since a WeakRef only becomes empty after a garbage
        // collection, and the last reference to the element may go away later than the first
        // attempt.
        await page.requestGC()
        return left.evaluate((reference) => reference.deref() === undefined)
      })
      .toBe(true)
  },
)

journey(
  'jumps to a prompt that is not loaded',
  { viewport: { width: 1600, height: 900 } },
  async ({ page, press, world, openThread }) => {
    const thread = await world.addThread({ title: 'Long one', prompt: 'many 20', trusted: true })
    // Sent one after the other, so that the short prompt ends up above a very long answer and is
    // far from the end at which the thread opens.
    for (const prompt of ['files', 'many 700']) await world.prompt(thread, prompt)
    await openThread(thread)
    await press(
      page.getByRole('toolbar', { name: 'Prompts' }).getByRole('button', { name: 'Jump to prompt: files' }),
    )
    const prompt = page.locator('[data-chat-virtual-row]', {
      has: page.locator('[data-user-message]', { hasText: 'files' }),
    })
    const view = (await page.locator(SCROLLER).boundingBox())!
    // Measures against the scroller and not the window, because the view doesn't have to start at
    // the top of the page.
    await expect.poll(async () => Math.abs((await prompt.boundingBox())!.y - view.y)).toBeLessThanOrEqual(1)
  },
)

journey(
  'scrolls each new prompt to the top, even after short answers',
  {},
  async ({ page, world, openThread, send }) => {
    await openThread(
      await world.addThread({ title: 'Short ones', prompt: scripted('One', { say: 'Done 1.' }) }),
    )
    await conversationShown(page)
    for (const count of [2, 3, 4, 5]) {
      const answer = `Done ${count}.`
      await send(scripted(`Number ${count}`, { say: answer }))
      // Needs the whole text to match, so a longer text that merely contains the answer doesn't
      // count.
      await page.locator(SCROLLER).getByText(answer, { exact: true }).waitFor()
      const prompt = page.locator('[data-user-message]', { hasText: `Number ${count}` })
      const view = (await page.locator(SCROLLER).boundingBox())!
      // A short answer alone doesn't fill the space below its prompt. The check runs after the
      // answer has arrived, so the prompt must still be near the top by then.
      await expect.poll(async () => (await prompt.boundingBox())!.y - view.y).toBeLessThan(60)
    }
  },
)

journey(
  'holds a new prompt at the top until its answer fills the view',
  { on: ['browser', 'phone'] },
  async ({ page, world, openThread, send }) => {
    await openThread(await world.addThread({ title: 'Long one', prompt: 'many 60', trusted: true }))
    await conversationShown(page)
    // Starts before the prompt is sent, to record its whole way to the top. The first frames have
    // no such row yet.
    const stop = await watchFrames(page, 'Anchor me')
    await send(slowAnswer(50, 'Anchor me'))
    await page
      .getByText(/Paragraph 50\.\s*$/)
      .last()
      .waitFor()
    await expect.poll(() => distanceFromEnd(page)).toBe(0)

    // Drops the frames without the row, unlike `drift`, because here it is expected to be missing
    // at first.
    const tops = (await stop()).flatMap(({ top }) => top ?? [])
    const arrived = tops.findIndex((top) => Math.abs(top - 16) <= 1)
    // Must be checked before the slice: an index of -1 would leave only the last frame, and the
    // check below would then pass without comparing anything.
    expect(arrived).toBeGreaterThanOrEqual(0)
    // Once the sent message has reached the top of the view, it may only move up while the answer grows.
    expect(tops.slice(arrived).filter((top, index, all) => top > (all[index - 1] ?? top) + 1)).toEqual([])
  },
)

journey(
  'reverts a turn with or without its changes to files',
  { on: ['browser', 'desktop'] },
  async ({ page, press, world, openThread }) => {
    const thread = await world.addThread({
      title: 'Second thoughts',
      prompt: 'files',
      trusted: true,
      project: 'handbook',
    })
    await world.prompt(thread, 'run touch early.txt')
    const { config } = await world.readThread(thread)
    const projectLocation = { kind: 'posix' as const, path: world.projects.handbook.path }
    // Records the files just before the second turn. The checkpoint carries the same ID as the
    // message sent next, which ties the two together. The first turn gets no checkpoint here.
    await world.client.call('createFileCheckpoint', {
      threadId: thread.id,
      checkpointItemId: 'late',
      projectLocation,
    })
    await world.client.post(`/api/threads/${thread.id}/send`, {
      prompt: 'run touch late.txt',
      config,
      userMessageItemId: 'late',
    })
    await openThread(thread)
    const exists = (name: string) => existsSync(join(world.projects.handbook.path, name))
    await expect.poll(() => exists('late.txt')).toBe(true)
    // The file exists before the turn is over. Waiting for the end keeps the agent's own changes
    // apart from the one made by hand below.
    await world.waitForThread(thread, ({ status }) => status === 'finished' || status === 'idle')
    // File times are too coarse to tell changes apart that follow each other this quickly.
    await wait(100)
    world.projects.handbook.write({ 'mine.txt': 'written by hand' })

    const dialog = page.getByRole('dialog')
    const prompts = page.locator('[data-user-message]')
    // Reverts to the prompt that contains `text` and checks the dialog on the way. Afterwards the
    // prompt must be gone from the conversation and its text back in the message box.
    async function revert(text: string, canRestoreFiles: boolean): Promise<void> {
      await press(prompts.filter({ hasText: text }).getByRole('button', { name: 'Revert to here' }))
      await dialog.waitFor()
      await expect
        .poll(() => dialog.getByText("Files can't be restored").count())
        .toBe(canRestoreFiles ? 0 : 1)
      // The file written by hand must not be listed, since reverting would not touch it.
      if (canRestoreFiles)
        await expect.poll(() => dialog.getByRole('listitem').allTextContents()).toEqual(['late.txt'])
      await press(dialog.getByRole('button', { name: 'Revert', exact: true }))
      await dialog.waitFor({ state: 'detached' })
      await expect.poll(() => prompts.filter({ hasText: text }).count()).toBe(0)
      await expect
        .poll(() => page.getByRole('textbox', { name: 'Message', exact: true }).textContent())
        .toContain(text)
    }
    await revert('touch late.txt', true)
    // Only the file from the reverted turn is gone. The earlier turn and the work done by hand
    // keep theirs.
    expect(['early.txt', 'mine.txt', 'late.txt'].map(exists)).toEqual([true, true, false])
    await press(page.getByRole('button', { name: 'Undo', exact: true }))
    await expect.poll(() => exists('late.txt')).toBe(true)
    // The files were not recorded before this turn, so they can't be restored.
    await revert('touch early.txt', false)
    expect(exists('early.txt')).toBe(true)
  },
)

journey(
  "shows the plain text of a message that can't be rendered",
  {},
  async ({ page, world, openThread }) => {
    const thread = await world.addThread({ title: 'Odd one', prompt: 'files', trusted: true })
    // Changes one message in the real response and leaves the rest intact. The name of the skill
    // becomes an object where a text belongs. The route must be in place before the thread is
    // opened.
    await page.route(`**/threads/${thread.id}/history?*`, async (route) => {
      const response = await route.fetch()
      const broken =
        '{"kind":"text","text":"Still readable"},{"kind":"skill","invocation":"x","name":{"not":"text"}}'
      await route.fulfill({
        response,
        body: (await response.text()).replace('{"kind":"text","text":"files"}', broken),
      })
    })
    await openThread(thread)
    await page.getByText('Still readable').waitFor()
    // The text alone could also come from a normal message, so this checks that no regular user
    // message was rendered.
    expect(await page.locator('[data-user-message]').count()).toBe(0)
    await page.getByText(/entries here/).waitFor()
  },
)

journey(
  "finds text in messages that aren't loaded yet or are collapsed",
  { on: ['browser'] },
  async ({ page, world, openThread }) => {
    const lines = Array.from({ length: 30 }, (_, index) => `line ${index}`)
    const folded = await world.addThread({
      title: 'Folded',
      prompt: [...lines, 'the needle'].join('\n'),
      trusted: true,
    })
    const bar = page.getByRole('search')
    const find = async (text: string) => {
      await page.keyboard.press('ControlOrMeta+f')
      await bar.getByRole('textbox').fill(text)
    }
    await openThread(world.threads.long)
    await conversationShown(page)
    // Makes sure that the answer is not on the page yet. Otherwise finding it would prove nothing.
    expect(await page.getByText(/^Step 3 is done/).count()).toBe(0)
    await find('step 3 is done')
    await page.getByText(/^Step 3 is done/).waitFor()
    await bar.getByText('1 of 1').waitFor()

    await openThread(folded)
    await conversationShown(page)
    await find('the needle')
    // Whether the last words of a message are visible. In a collapsed message, another element is in their
    // place.
    const endsInSight = (message: Element) => {
      // The last rectangle of the range belongs to the end of the text. The element at a point
      // just inside it lies within the message only if nothing covers that spot and it is inside
      // the window. Outside, the lookup returns null, which counts as not visible.
      const words = document.createRange()
      words.selectNodeContents(message)
      const last = [...words.getClientRects()].at(-1)
      return Boolean(last && message.contains(document.elementFromPoint(last.x + 4, last.y + 4)))
    }
    await expect
      .poll(() => page.locator(`${SCROLLER} [data-user-message-content]`).first().evaluate(endsInSight))
      .toBe(true)
  },
)

journey(
  'shows a photo right after sending, even if the host has not returned it yet',
  { on: ['tablet'], expectedErrors: [/409/] },
  async ({ page, press, openThread, enterComposer, world }) => {
    // A handler that does nothing leaves the request pending, so the host never delivers the image
    // and the photo must come from the page itself.
    await page.route('**/api/files/image*', () => undefined)
    await openThread(world.threads.finished)
    await press(page.getByRole('button', { name: 'Add to the message' }))
    // Starts listening before the press, because the event could otherwise fire before anyone
    // waits for it.
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      press(page.getByText('Attach files')),
    ])
    await chooser.setFiles({ name: 'shop.png', mimeType: 'image/png', buffer: await page.screenshot() })
    await (await enterComposer()).fill(scripted('What is this?', { say: 'The shop.' }))
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    await page.getByText('The shop.', { exact: true }).waitFor()
    // The natural width stays 0 until the image has data, so this tells a loaded photo from an
    // empty frame.
    const widthOf = (photo: Locator) => photo.evaluate((image: HTMLImageElement) => image.naturalWidth)
    const tile = page.locator('[data-user-message]').last().locator('img')
    await expect.poll(() => widthOf(tile)).toBeGreaterThan(0)
    await press(tile)
    await expect.poll(() => widthOf(page.getByRole('dialog').locator('img').first())).toBeGreaterThan(0)
  },
)
