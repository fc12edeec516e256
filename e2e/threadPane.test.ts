/*
 * Plays through a thread's pane: answering requests, queueing and steering messages, failed
 * sending, drafts, the tool rail and a phone's navigation. Most journeys seed one thread, `OURS`,
 * with a prompt that decides what the practice agent does, and some begin while it is still
 * working or waiting for approval. `paneOf` supplies the locators and the two waits used
 * throughout: `said` for text in the conversation and `turnEnded` for the end of the agent's work.
 * Prompts made with `scripted` set the agent's replies, delays and failures.
 */
import { SCROLLER } from './harness/conversationView.ts'
import { expect } from 'vitest'
import type { AppWindow } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { nextFrames } from './harness/nextFrames.ts'
import { addOnScreenKeyboard, keyboardOn } from './steps/onScreenKeyboard.ts'
import { scripted, type ThreadName, type World } from './world/world.ts'

/**
 * Locators are looked up anew on each use. The result can therefore be taken before the thread is
 * opened, and stays valid after reloads and changes of thread.
 */
function paneOf({ page }: AppWindow) {
  const conversation = page.locator(SCROLLER)
  // `exact` applies to strings and is ignored for patterns, so a pattern needs its own anchors.
  // "Stop" thus doesn't match a button such as "Stop the task".
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  return {
    conversation,
    button,
    request: page.getByRole('region', { name: 'Request from the agent' }),
    queue: page.getByRole('region', { name: 'Queue' }),
    editor: page.getByRole('textbox', { name: 'Message', exact: true }),
    // The same text can occur several times, for example in a prompt and in the reply. `last()`
    // picks one, because waiting on several matches would throw.
    said: (text: string | RegExp) => conversation.getByText(text).last().waitFor(),
    // Takes the absence of the Stop button as the end of a turn. It returns at once if no turn is
    // running.
    turnEnded: () => button('Stop').waitFor({ state: 'detached' }),
  }
}

/**
 * Runs inside the page, so it can't use anything from this module. It asks which element is on top
 * at the field's centre: a field at 20, 400 that is 300 wide and 40 high is probed at 170, 420. If
 * something covers that point, or it is outside the window, the result is false.
 */
function isAtHand(field: Element): boolean {
  const { left, top, width, height } = field.getBoundingClientRect()
  return document.elementFromPoint(left + width / 2, top + height / 2) === field
}

/**
 * The id is fixed so that journeys can build API paths for this thread.
 */
const OURS = { id: '00000000-0000-4000-8000-000000000099', title: 'Ours' }
/**
 * Called twice: a journey passes the prompt and the state to wait for, and the world is supplied
 * later. Even without arguments, it has to be called as `seed()`.
 */
const seed =
  (prompt = 'Hello', until?: 'working' | 'needs_approval') =>
  (world: World) =>
    world.addThread({ threadId: OURS.id, title: OURS.title, prompt, until })

journey(
  'all kinds of requests from an agent can be answered with the keyboard alone',
  { on: ['desktop', 'browser'], seed: seed() },
  async (app) => {
    const { request, editor, said, turnEnded } = paneOf(app)
    const { keyboard } = app.page
    await app.openThread(OURS)
    await editor.click()

    /**
     * Sends a prompt, and answers the agent's request by keys. Expects that the composer
     * then gets the focus back.
     */
    async function answer(prompt: string, keys: string, outcome: string | RegExp) {
      // A prompt typed during the previous turn would not start a new one right away, so the turn
      // has to end first.
      await turnEnded()
      // The line break presses Enter and sends the prompt. Nothing is clicked here, so if the
      // focus had not returned to the composer after the previous answer, these keys would go
      // elsewhere and the journey would fail.
      await keyboard.type(`${prompt}\n`)
      await request.waitFor()
      await keyboard.press('ArrowUp')
      await keyboard.type(keys, { delay: 20 })
      await said(outcome)
    }

    await answer('run echo $((6 * 7)) loaves && false || true', '1', /loaves/)
    await answer('choice', '2', 'You chose: Production.')
    // The 4 picks the option for an own answer, "Paper" is typed into its field, and Enter submits
    // it.
    await answer('question', '4Paper\n', /Database: Paper/)
    // Answers the first two parts of the form and stops there, so that the third part, "Systems",
    // is still open for the checks below.
    await answer('form', 'Rye\n2', 'form')
    const systems = app.page.getByRole('tab', { name: 'Systems', selected: true })
    await systems.waitFor()
    await app.reload()
    await systems.waitFor()
    // Visiting another thread and returning must lead back to the same part of the form, just like
    // the reload before.
    await app.openThread(app.world.threads.finished)
    await systems.waitFor({ state: 'detached' })
    await app.openThread(OURS)
    await systems.waitFor()
    await keyboard.press('ArrowUp')
    // In this part, several options can be chosen: 1 and 3 select Linux and Windows. A digit
    // therefore doesn't submit, and the Submit button has to be pressed.
    await keyboard.type('13')
    await request.getByRole('button', { name: 'Submit' }).press('Enter')
    await said(/systems: Linux, Windows/)
    await answer('propose', '\n', 'The plan is approved.')

    await turnEnded()
    // In the empty composer, ArrowUp goes back through the sent prompts: first to "propose", then
    // to "form".
    await keyboard.press('ArrowUp')
    await keyboard.press('ArrowUp')
    await expect.poll(() => editor.innerText()).toBe('form')
  },
)

journey(
  'a request answered on a phone also closes in another client',
  { on: ['phone'], seed: seed('edit README.md', 'needs_approval') },
  async (app) => {
    const { request, button, said, turnEnded } = paneOf(app)
    const { page, press, send } = app
    const other = await app.openAnother('browser')
    // Both clients must show the request before it is answered, otherwise the second one would
    // have nothing to close.
    await Promise.all([app.openThread(OURS), other.openThread(OURS)])
    await paneOf(other).request.getByText('A line from the practice agent.').waitFor()
    await press(request.getByRole('button', { name: 'Allow' }))
    await paneOf(other).request.waitFor({ state: 'detached' })
    await turnEnded()

    await send('questions')
    // On a small phone, the keyboard leaves less room than the question needs.
    await page.setViewportSize({ width: 360, height: 520 })
    await addOnScreenKeyboard(page)
    const own = request.getByRole('textbox')
    await press(own)
    await keyboardOn(page).waitFor()
    // Polled, because the field still moves while the layout adapts to the keyboard.
    await expect.poll(() => own.evaluate(isAtHand)).toBe(true)
    await press(page.getByRole('option', { name: /SQLite/ }))
    // The options move while the keyboard closes, so a tap would miss them.
    await keyboardOn(page).waitFor({ state: 'detached' })
    await press(page.getByRole('option', { name: 'Lint' }))
    await press(button('Next'))
    await request.getByRole('textbox').fill('Oven')
    // Filling the field focuses it, which brings up the keyboard. The button is pressed after
    // that, when it has to be reachable in the remaining space.
    await keyboardOn(page).waitFor()
    await press(button('Next'))
    await request.getByLabel(/password/).fill('crumbs')
    await keyboardOn(page).waitFor()
    await press(button('Submit'))
    // The conversation must show the length of the secret, 6 for "crumbs", and not the word.
    await said(/Secret: 6 letters/)
    await turnEnded()

    await send('propose')
    const composer = button('Write a message')
    // Measures the gap between the button and the lower edge of the window. At a height of 520, a
    // button that ends at 490 leaves 30, which passes. Space still reserved for the closed
    // keyboard would make the gap much larger.
    const roomBelow = () => composer.evaluate((node) => innerHeight - node.getBoundingClientRect().bottom)
    await expect.poll(roomBelow).toBeLessThan(40)
    await press(button('Review the plan'))
    await press(button('Comment on line 5'))
    await page.getByRole('textbox', { name: 'Comment' }).fill('Call it pause.ts')
    await press(button('Ask for a revision'))
    await said(/Please revise the plan you proposed/)
    // The visible message contains just the general request for a revision here, so the comment
    // itself is looked up in the thread's history.
    const history = () => app.world.client.get(`/api/threads/${OURS.id}/history`).then(JSON.stringify)
    await expect.poll(history).toContain('Feedback: Call it pause.ts')
  },
)

journey(
  'the Send button stays above the keyboard of a phone in landscape format',
  { on: ['phone'], seed: seed(scripted('Knead', { wait: 600_000 }), 'working') },
  async (app) => {
    const { editor, button } = paneOf(app)
    const { page, press } = app
    await app.openThread(OURS)
    await page.setViewportSize({ width: 844, height: 390 })
    await addOnScreenKeyboard(page)
    await press(editor)
    await keyboardOn(page).waitFor()
    for (const text of ['Less salt', 'Flour\nWater\nSalt\nYeast\nSeeds\nHoney']) {
      // Inserts the text without key events, so its line breaks don't act as Enter and don't send
      // it. It goes to the focused element, and so the second round also needs the editor to have
      // kept the focus after Send.
      await page.keyboard.insertText(text)
      await press(button('Send'))
      // The first message is still waiting, and is shown above the editor. This leaves
      // less room for the second one.
      await button('Cancel steering').first().waitFor()
    }
  },
)

journey(
  'a message sent instead of an answer denies the permission request, and overtakes queued messages',
  { seed: seed('run touch made.txt', 'needs_approval') },
  async (app) => {
    const { request, said, turnEnded } = paneOf(app)
    await app.openThread(OURS)
    await request.waitFor()
    const { threadId, config } = { threadId: OURS.id, config: { model: 'quick' } }
    const later = { threadId, config, prompt: scripted('Later', { say: 'That was last.' }) }
    // Queued before the other message is sent, so plain order of arrival would put it first. The
    // journey shows that the direct message goes ahead.
    await app.world.client.call('queueThreadFollowUp', later)
    await app.page.waitForTimeout(1000) // Simulates a user who reads the request first.
    await app.send(scripted('Do not', { say: 'I left it alone.' }))
    // The anchors match the agent's reply and not the scripted prompt, which contains the same
    // words among others.
    await said(/^That was last\.$/)
    await turnEnded()
    const history = JSON.stringify(await app.world.client.get(`/api/threads/${threadId}/history`))
    // The history lists its items in order, so the position of each text in the JSON tells which
    // came first.
    expect(history.indexOf('I left it alone')).toBeLessThan(history.indexOf('That was last'))
    // `touch` would have left an untracked file, which `git status --short` lists. Its absence
    // shows that the command was denied and didn't run.
    expect(app.world.projects.bakery.git('status', '--short')).not.toContain('made.txt')
  },
)

journey(
  'queues, edits, reorders and steers messages while the agent works, and stops the agent',
  { on: ['desktop', 'browser'], seed: seed(scripted('Knead', { wait: 600_000 }), 'working') },
  async (app) => {
    const { queue, editor, button, conversation, said, turnEnded } = paneOf(app)
    const { keyboard } = app.page
    const rows = queue.getByRole('listitem')
    // Returns the unfinished poll, so that the caller adds the expected list. A row's text also
    // contains other lines, and the first one is the message.
    const queued = () =>
      expect.poll(async () => (await rows.allInnerTexts()).map((text) => text.split('\n')[0]))
    await app.openThread(OURS)
    await editor.click()
    for (const text of ['Rye', 'Spelt', 'Oats']) {
      await keyboard.type(text)
      await keyboard.press('Control+Enter')
    }
    await queued().toEqual(['Rye', 'Spelt', 'Oats'])

    await rows.nth(2).getByRole('button', { name: 'Move in the queue' }).focus()
    // Moves the row by keyboard: Space picks it up, two steps take it from the third place to the
    // first, and Space drops it. Rye, Spelt, Oats becomes Oats, Rye, Spelt. The delay and the
    // frames let each step take effect before the next key.
    for (const key of ['Space', 'ArrowUp', 'ArrowUp', 'Space']) {
      await keyboard.press(key, { delay: 300 })
      await nextFrames(app.page)
    }
    // The third row is now Spelt, since `rows` reflects the new order. Removing it leaves Oats and
    // Rye, so the row edited next is Rye.
    await rows.nth(2).getByRole('button', { name: 'Remove from the queue' }).click()
    await queued().toEqual(['Oats', 'Rye'])
    await rows.nth(1).getByRole('button', { name: 'Edit the queued message' }).click()
    await queue.getByRole('textbox').fill('Dark rye')
    // The unsaved edit must survive leaving the thread. The queue has to disappear first, or the
    // check could read the field that was never closed.
    await app.openThread(app.world.threads.finished)
    await queue.waitFor({ state: 'detached' })
    await app.openThread(OURS)
    expect(await queue.getByRole('textbox').inputValue()).toBe('Dark rye')
    await button('Save').click()
    await queue.getByText('Paused').waitFor()
    await app.reload()
    await queued().toEqual(['Oats', 'Dark rye'])

    await app.send('Less salt')
    await button('Cancel steering').click()
    await button('Stop').click()
    await turnEnded()
    // The queue doesn't continue by itself after the stop. Once resumed, it sends Oats and then
    // the edited message.
    await button('Resume the queue').click()
    await said('Dark rye')
    await turnEnded()
    // Neither the steering message that was cancelled nor the one removed from the queue may have
    // reached the conversation.
    expect(await conversation.getByText(/Less salt|Spelt/).count()).toBe(0)
  },
)

journey(
  'shows an unsent message in exactly one place, no matter how sending fails',
  { loadsLate: false, seed: seed(), expectedErrors: [/Failed to load resource|WebSocket/] },
  async (app) => {
    const { editor, conversation, turnEnded } = paneOf(app)
    const { page, send } = app
    const notice = page.getByRole('status').filter({ has: page.getByRole('button', { name: /Discard/ }) })
    // Reads the three possible places in the same attempt and compares them together. This catches
    // a message that shows up twice as well as one that has vanished. Returns the unfinished poll
    // for the caller to complete.
    const placesOf = (text: string) =>
      expect.poll(async () => ({
        timeline: await conversation.getByText(text, { exact: true }).count(),
        composer: (await editor.innerText()).trim() === text,
        notice: await notice.isVisible(),
      }))
    const SEND = '**/api/threads/*/send*'
    await app.openThread(OURS)

    // The host refuses the message, so it can't count as sent and must return to the composer,
    // where it also survives a reload.
    await page.route(
      SEND,
      (route) => route.fulfill({ status: 409, json: { error: { code: 'conflict', message: 'Not now.' } } }),
      { times: 1 },
    )
    await send('Refused')
    await page.getByText('Not now.').waitFor()
    await placesOf('Refused').toEqual({ timeline: 0, composer: true, notice: false })
    await app.reload()
    await placesOf('Refused').toEqual({ timeline: 0, composer: true, notice: false })

    // Lets the request reach the host, then drops the reply. The client sees a failure although
    // the message has arrived, and must not end up showing it twice.
    await page.route(SEND, (route) => route.fetch().then(() => route.abort()), { times: 1 })
    await send('Answer lost')
    await placesOf('Answer lost').toEqual({ timeline: 1, composer: false, notice: false })
    await turnEnded()

    await page.route(SEND, (route) => route.abort())
    // Starts listening before the message is sent, because the request could fail before a later
    // listener is ready.
    const attempt = page.waitForEvent('requestfailed', (request) => request.url().endsWith('/send'))
    await send('Never arrived')
    await attempt
    await app.reload() // Without a reload, the window would keep trying to send.
    // Must come after the reload. If the requests got through earlier, the old window could still
    // deliver the message, and there would be no notice to restore it from.
    await page.unroute(SEND)
    await placesOf('Never arrived').toEqual({ timeline: 0, composer: false, notice: true })
    await notice.getByRole('button', { name: 'Restore', exact: true }).click()
    await placesOf('Never arrived').toEqual({ timeline: 0, composer: true, notice: false })

    // The callback acts while the host is down. The message is sent once the window has noticed
    // this, and must arrive by itself after the restart.
    await app.restartHost(async () => {
      await page.getByRole('region', { name: 'Notice' }).waitFor()
      await send('Host gone')
      await page.getByText('Waiting for the host').waitFor()
    })
    await placesOf('Host gone').toEqual({ timeline: 1, composer: false, notice: false })
    await turnEnded()
  },
)

journey(
  'queues a message and shows it only once if the agent has started working meanwhile',
  { seed: seed() },
  async (app) => {
    const { queue, conversation, button, said, turnEnded } = paneOf(app)
    await app.openThread(OURS)
    await app.page.route(
      '**/api/threads/*/send*',
      async (route) => {
        // Keeps the agent busy, so that it reads nothing more before it is stopped.
        await app.world.prompt(OURS, scripted('Wait', { wait: 600_000 }), 'working')
        await route.continue()
      },
      { times: 1 },
    )
    await app.send(scripted('Overtaken', { say: 'I let you pass.' }))
    await queue.getByText('Overtaken').waitFor()
    expect(await conversation.getByText('Overtaken').count()).toBe(0)
    // Takes the message out of the queue and hands it to the running turn. The agent is stopped
    // before it reads it, which would lose the message if it weren't put back.
    await queue.getByRole('button', { name: 'Steer with this message now' }).click()
    await button('Stop').click()
    // The agent must not read the message any more, so it is back in the queue.
    await button('Resume the queue').click()
    await queue.waitFor({ state: 'detached' })
    await said(/^I let you pass\.$/)
    await turnEnded()
    // The message has been queued, steered and queued again, so each of these moves could have
    // left a copy. One message and one reply must remain.
    expect(await conversation.getByText('Overtaken').count()).toBe(1)
    expect(await conversation.getByText(/^I let you pass\.$/).count()).toBe(1)
  },
)

journey(
  "keeps a thread's draft, answers a form, stops a background task, and resumes after an error",
  { on: ['browser', 'phone'], seed: seed('reply'), settings: { threadDocksPlacement: 'composer' } },
  async (app) => {
    const { request, editor, button, conversation, said, turnEnded } = paneOf(app)
    const { page, press, send, windowKind } = app
    await app.openThread(OURS)
    // The draft stays unsent while the form is answered, because the two texts are separate:
    // answering must not clear or send it.
    await (await app.enterComposer()).fill('Half a thought')
    await app.reload()
    await expect.poll(() => editor.innerText()).toBe('Half a thought')

    const form = page.getByRole('region', { name: 'Questions from the agent' })
    await press(form.getByRole('option', { name: 'Spaces' }))
    await form.getByRole('textbox').fill('Two of them')
    await press(button('Submit'))
    await said(/Two of them/)
    await form.waitFor({ state: 'detached' })
    await turnEnded()
    expect(await editor.innerText()).toBe('Half a thought')

    await send('background')
    await press(request.getByRole('button', { name: 'Allow' }))
    // On a phone, the list of tasks is behind a button and has to be opened first.
    if (windowKind === 'phone') await press(button(/^Background tasks/))
    const tasks = page.getByRole('region', { name: 'Background tasks' })
    // The space in the pattern asks for a button that names what it stops.
    await press(tasks.getByRole('button', { name: /^Stop / }))
    await tasks.waitFor({ state: 'detached' })
    await turnEnded()

    // The turn first says something and then fails, so there is work to resume from.
    await send(scripted('Try it', { say: 'I began.' }, { fail: 'Overloaded.' }))
    await press(button('Resume'))
    await said('Continue from where you left off.')
    await turnEnded()
    // Resuming sends this sentence as a message, and a single press must send it once.
    expect(await conversation.getByText('Continue from where you left off.').count()).toBe(1)
  },
)

journey(
  'the tool rail can be dragged, and a click on it opens a tool',
  { viewport: { width: 1920, height: 1080 }, seed: seed('slow 600', 'working') },
  async (app) => {
    const { page } = app
    await app.openThread(OURS)
    const tool = page
      .getByRole('group', { name: 'Thread tools' })
      .getByRole('button', { name: 'Thread info' })
    await tool.click({ trial: true }) // Waits until the button has stopped moving.
    const { x, y } = (await tool.boundingBox())!
    // Grabs the button 9 pixels inside its corner and moves the pointer down by 200 in small
    // steps, as a real drag would. If the button starts at y = 400, the pointer goes from 409 to
    // 609 and the button must end at 600. The check follows a reload, so the position must also
    // have been saved.
    await page.mouse.move(x + 9, y + 9)
    await page.mouse.down()
    await page.mouse.move(x + 9, y + 209, { steps: 20 })
    await page.mouse.up()
    await app.reload()
    await expect.poll(async () => (await tool.boundingBox())?.y).toBe(y + 200)

    await tool.click()
    await page.getByRole('region', { name: 'Plan' }).getByText('Take my time').waitFor()
    // Returns from the opened tool to the rail, where the button of the tool must be visible
    // again.
    await paneOf(app).button('Thread tools').click()
    await tool.waitFor()
  },
)

journey(
  "doesn't return to a notification's thread after the user has left it, even after a reload",
  { on: ['phone'], expectedErrors: [/404/] },
  async (app) => {
    const { page, world } = app
    const { finished, starred, failed } = world.threads
    const titleOf = (thread: ThreadName) => page.getByRole('banner').getByText(thread.title)
    await app.openThread(failed)
    await titleOf(failed).waitFor()
    // Loads the address of a thread directly, as a notification does, while another thread was
    // open before.
    await page.goto(new URL(`/thread/${finished.id}`, page.url()).href)
    await app.ready()
    await titleOf(finished).waitFor()
    await app.press(page.getByRole('button', { name: /^Back/ }))
    await titleOf(failed).waitFor()
    await app.press(page.getByRole('button', { name: /^Back/ }))
    await app.openThread(starred)
    await titleOf(starred).waitFor()
    // The address must no longer name the thread from the notification. Otherwise the reload below
    // would open that thread again and not the starred one.
    await expect.poll(() => new URL(page.url()).pathname).toBe('/')
    await app.reload()
    await titleOf(starred).waitFor()

    // No thread has this id, so the host answers 404, which `expectedErrors` allows. The address
    // must be reset here too, so that a reload doesn't repeat the notice.
    await page.goto(new URL('/thread/deleted', page.url()).href)
    await page.getByText('This thread no longer exists.').waitFor()
    await expect.poll(() => new URL(page.url()).pathname).toBe('/')
  },
)

journey(
  "a phone's back button closes one view at a time, and keeps half-written text",
  { on: ['phone'], seed: seed() },
  async (app) => {
    const { page, press } = app
    const { button, editor } = paneOf(app)
    await app.openThread(OURS)
    await app.enterComposer()
    await page.keyboard.type('Half a message')
    // With the composer expanded, going back collapses it and stays in the thread. The text is
    // kept as a draft.
    await page.goBack()
    await button('Write a message').waitFor()
    await expect.poll(() => editor.innerText()).toBe('Half a message')

    await press(button('Thread actions'))
    await press(page.getByRole('dialog').getByRole('button', { name: 'Rename' }))
    await page.getByRole('textbox', { name: 'Rename' }).fill('Yours')
    // Going back closes the rename field and also applies the new title, which the heading must
    // then show. The thread itself stays open.
    await page.goBack()
    await page.getByRole('heading', { name: 'Yours' }).waitFor()

    // Nothing is open above the thread any more, so this step leaves it for the list.
    await page.goBack()
    await button(/^New thread in /).waitFor()
  },
)
