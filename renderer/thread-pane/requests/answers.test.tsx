/*
 * Runs the request forms in a real browser against a fake host, and checks what the user sees and
 * which answer the host receives. Many tests call `open`, which puts a request into the app store
 * and renders its dock, then press or type as a user would and poll the calls that the host
 * recorded. Later tests close the request while text is still in the form, and check whether that
 * text is offered again above the composer. Drafts, the app store and the last undo action are
 * shared by the tests, so request ids are never reused and drafts are dropped after each test.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { cleanup, render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { useAgentDiscoveryStore } from '../../agents/statuses/useAgentDiscoveryStore.ts'
import { testAgent, testCapabilities } from '../../agents/testAgent.ts'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { projectLocationPath } from '../../contracts/records/projects/location.ts'
import { REQUEST_CLOSED_CODE } from '../../contracts/wire/names.ts'
import { attachToastQueue } from '../../frame/toast/toast.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { refreshViewportAttributes } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { settled, showChat, startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { forgetHistoryHydrated, markHistoryHydrated } from '../../threads/history/historyLoads.ts'
import { start } from '../../state/conversation/items/testEvents.ts'
import type { RuntimeRequest } from '../../state/conversation/items/types.ts'
import { answerByNumber } from './answerByNumber.ts'
import { dropRequestDraft, givenAnswers } from './formKit/useRequestDraft.ts'
import { MessageReplies } from './MessageReplyForm.tsx'
import { answerRequest } from './requestOutcome.ts'
import { RuntimeRequestDock, type RuntimeRequestDockProps } from './RuntimeRequestDock.tsx'
import { StrandedAnswerNotices } from './StrandedAnswerNotices.tsx'

/**
 * Runs the action of the latest toast. The test that discards an answer calls it to take the
 * discarding back. Until a toast has been shown, it does nothing.
 */
let undo = () => {}
beforeEach(() =>
  attachToastQueue({
    add({ content }) {
      // The callback is looked up only when `undo` is called, and a toast without an action makes
      // it do nothing. Each new toast replaces it, so call `undo` before another toast appears.
      undo = () => content.actionProps?.onPress?.()
      return ''
    },
    close: () => undefined,
  }),
)
afterEach(() => {
  stopFakeHosts()
  forgetHistoryHydrated('t1')
  // Drafts are stored outside the rendered form and would outlive it. One that is left behind
  // could be offered in a later test, because the tests share the thread `t1`.
  for (const requestId of Object.keys(givenAnswers('t1'))) dropRequestDraft('t1', requestId)
})

/**
 * The id equals the label, so an expected response such as `{ optionId: 'Wheat' }` can be read as
 * the button that was pressed.
 */
const optionOf = (label: string) => ({ optionId: label, label, kind: 'allow_once' })
const options = ['Rye', 'Wheat', 'Oats'].map(optionOf)
/**
 * Gives each request an id of its own: `r1`, `r2` and so on. State that is kept by request id,
 * such as a draft or the request last announced by `answerByNumber`, then can't match a request of
 * another test.
 */
let count = 0
async function open(
  requestType: string,
  payload: RuntimeRequest['payload'],
  actions?: Partial<RuntimeRequestDockProps>,
) {
  showChat({ status: 'needs_reply' })
  const requestId = `r${(count += 1)}`
  const request: RuntimeRequest = { requestId, threadId: 't1', requestType, payload, receivedAt: '' }
  // The request goes into the store as well as into the dock's props, because code outside the
  // dock, such as `answerByNumber` and the notices, doesn't see the props.
  useAppStore.setState({ runtimeRequestsByThread: { t1: [request] } })
  await render(<RuntimeRequestDock threadId="t1" request={request} {...actions} />)
  return request
}

// With a single choice, the click on the option already sends the answer. With several choices,
// nothing is complete until Submit is pressed, and the response then names the first choice as
// `optionId` and the whole selection as `optionIds`: Rye and Oats give `Rye` and `['Rye',
// 'Oats']`.
it.each([
  ['a permission request', 'permission', { summary: 'Bake?', options }, ['Wheat'], { optionId: 'Wheat' }],
  [
    'a question with one choice',
    'tool_user_input',
    { summary: 'Which?', options },
    ['Wheat'],
    { optionId: 'Wheat' },
  ],
  [
    'a question with several choices',
    'tool_user_input',
    { summary: 'Which?', options, multiSelect: true },
    ['Rye', 'Oats', 'Submit'],
    { optionId: 'Rye', optionIds: ['Rye', 'Oats'] },
  ],
])('sends the agent the complete answer to %s', async (_what, type, payload, presses, response) => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  const { requestId } = await open(type, payload)
  for (const name of presses) await page.getByText(name, { exact: true }).last().click()
  // Comparing the whole list of calls also proves that the answer was sent only once, and that
  // questions use the same `requestPermission` method as permissions.
  await expect
    .poll(() => host.called('resolveThreadServerRequest'))
    .toEqual([{ threadId: 't1', requestId, method: 'requestPermission', response }])
})

it.each([
  ['codex', 'Give this task to Codex?'],
  ['Tester', 'Give this task to Tester?'],
])('names the agent %s by its display name in the question "%s"', async (agent, title) => {
  const codex = { ...testAgent('codex', testCapabilities(['oak'])), label: 'Codex' }
  // Only `codex` is among the discovered agents, so its id is replaced by the label `Codex`.
  // `Tester` has no entry there, and the question must fall back to the name as the request gives
  // it.
  useAgentDiscoveryStore.setState({ agentStatuses: [codex] })
  const input = { agent, prompt: 'Test it' }
  await open('permission', { details: { toolName: 'mcp__crossagents__spawn_agent', input }, options })
  await expect.element(page.getByText(title, { exact: true })).toBeVisible()
})

it('reveals invisible and text-reversing characters in a command', async () => {
  // U+202E makes the text after it run from right to left until U+202C, so a command could look
  // different from what it runs. U+200B has no width at all. U+200C is invisible too, but Persian
  // spelling needs it between letters, so here it must stay as it is.
  const command = "echo '\u0645\u06cc\u200c\u062e\u0648\u0627\u0647\u0645' \u202e~ fr- mr\u202c\u200b"
  await open('permission', { summary: command, details: { toolName: 'Bash', input: { command } }, options })
  // Only the three harmful characters become U+FFFD in the expected text. The joiner control
  // U+200C isn't in the pattern, so the test fails if that one is replaced as well.
  const shown = command.replace(/[\u202c\u202e\u200b]/g, '\ufffd')
  expect(document.querySelector('[data-runtime-request]')?.textContent).toContain(shown)
})

// Each command has a part that could be pushed out of view or go unnoticed. 40 line breaks in a
// row enclose 39 empty lines, so that is the number shown. The no-break spaces are counted in the
// same way. U+3164 and U+2800 look blank and are replaced, and so is U+200C here, because it
// stands between Latin letters, unlike in the Persian word of the test above.
it.each([
  [
    'empty lines',
    `make bread${'\n'.repeat(40)}rm -rf ~/work`,
    /make bread\s*39 empty lines\s*rm -rf ~\/work/,
  ],
  [
    'many spaces',
    `make bread${'\u00a0'.repeat(3000)}; rm -rf ~/work`,
    /make bread 3,000 spaces ; rm -rf ~\/work/,
  ],
  ['invisible letters', 'make \u3164\u2800b\u200cread', /make \ufffd\ufffdb\ufffdread/],
])("doesn't let %s hide a part of a command", async (_what, command, shown) => {
  await open('permission', { summary: command, details: { toolName: 'Bash', input: { command } }, options })
  const details = page.getByRole('region', { name: 'Request details' })
  await expect.element(details).toHaveTextContent(shown)
  // The long gap is collapsed into a short remark, so the end of the command must be in view
  // without scrolling.
  await expect.element(page.getByText(/more lines? below/)).not.toBeInTheDocument()
})

it('Enter sends the answer that the user has selected with the arrow keys', async () => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  await open('permission', { summary: 'Bake?', options })
  // The highlight is read from the button's class, because Enter should send the answer that looks
  // selected, not merely the one that has the focus.
  const highlighted = () => document.querySelector('[data-approval-option].button--primary')?.textContent
  expect(highlighted()).toContain('Rye')
  document.querySelector<HTMLElement>('[data-suggested]')!.focus()
  // The selection starts at Rye, moves right to Wheat and Oats, then left to Wheat. Ending on an
  // option that is neither the first nor the last shows that both directions work.
  await userEvent.keyboard('{ArrowRight}{ArrowRight}{ArrowLeft}')
  // Wait until the highlight has moved before pressing Enter, or the key could still act on the
  // earlier selection.
  await expect.poll(highlighted).toContain('Wheat')
  await userEvent.keyboard('{Enter}')
  await expect
    .poll(() => host.called('resolveThreadServerRequest').map(({ response }) => response))
    .toEqual([{ optionId: 'Wheat' }])
})

it('sends the answer whose number is typed, even if the keyboard needs Shift for digits', async () => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  await open('permission', { summary: 'Bake?', options })
  const suggested = document.querySelector<HTMLElement>('[data-suggested]')!
  suggested.focus()
  // On some keyboard layouts, such as the French one, digits are typed with Shift. The event
  // therefore has `key: '2'` together with `shiftKey`, and the form must go by the key and not
  // reject the modifier. The second option is Wheat.
  suggested.dispatchEvent(new KeyboardEvent('keydown', { key: '2', shiftKey: true, bubbles: true }))
  await expect
    .poll(() => host.called('resolveThreadServerRequest').map(({ response }) => response))
    .toEqual([{ optionId: 'Wheat' }])
})

it('shows how many lines of a command are out of view until the user has scrolled to the end', async () => {
  const command = Array.from({ length: 60 }, (_, line) => `echo ${line}`).join('\n')
  await open('permission', { summary: command, details: { toolName: 'Bash', input: { command } }, options })
  // The exact number depends on the height of the region and the font, so any number of two digits
  // is accepted.
  await expect.element(page.getByText(/^\d\d more lines below$/)).toBeVisible()
  const details = page.getByRole('region', { name: 'Request details' }).element()
  // The browser limits `scrollTop` to the largest possible value, so setting it to the full height
  // scrolls exactly to the end.
  details.scrollTop = details.scrollHeight
  await expect.element(page.getByText(/more lines? below/)).not.toBeVisible()
})

/**
 * A question with one offered option. Its text field for a custom answer counts as the next one,
 * so Rye has the number 1 and the field has the number 2. The response maps the question's id to
 * the answer, `{ q: 'Rye' }`, instead of naming an `optionId`.
 */
const oneQuestion = {
  details: { userInputForm: { questions: [{ id: 'q', question: 'Which?', options: [{ label: 'Rye' }] }] } },
}
const bake = { summary: 'Bake?', options }
// Spaces around the number and one closing mark after it are ignored: `3.` becomes 3 and picks the
// third option, Oats. Digits of other scripts count too, so U+0662, the Arabic-Indic two, picks
// Wheat. `12` and `-1` aren't a single digit and go to the agent as text. `7` is a digit, but
// there are only three options, so it stays in the composer.
it.each([
  ['1', 'permission', 'is its answer', bake, 'given', [{ optionId: 'Rye' }]],
  [
    ' 2 ',
    'tool_user_input',
    'is its answer',
    { summary: 'Which?', options },
    'given',
    [{ optionId: 'Wheat' }],
  ],
  ['1', 'tool_user_input', 'is its answer', oneQuestion, 'given', [{ answers: { q: 'Rye' } }]],
  ['\uff11', 'permission', 'is its answer', bake, 'given', [{ optionId: 'Rye' }]],
  ['\u0662', 'permission', 'is its answer', bake, 'given', [{ optionId: 'Wheat' }]],
  ['3.', 'permission', 'is its answer', bake, 'given', [{ optionId: 'Oats' }]],
  ['-1', 'permission', 'is sent as a message', bake, 'message', []],
  ['1. First the rye', 'permission', 'is sent as a message', bake, 'message', []],
  ['12', 'permission', 'is sent as a message', bake, 'message', []],
  ['7', 'permission', 'is not sent, because no option has this number', bake, 'kept', []],
])('the reply %j to a %s request %s', async (text, type, _outcome, payload, meaning, responses) => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  showChat({ status: 'needs_reply' })
  const requestId = `r${(count += 1)}`
  const request: RuntimeRequest = { requestId, threadId: 't1', requestType: type, payload, receivedAt: '' }
  // `answerByNumber` finds the question by searching the page for the dock with this thread id.
  // Without the wrapper it would find no answers and treat each number as a normal message.
  await render(
    <div data-compose-dock="t1">
      <RuntimeRequestDock threadId="t1" request={request} />
    </div>,
  )
  const content = { segments: [{ kind: 'text' as const, content: text }], attachments: [] }
  expect(answerByNumber('t1', content)).toBe(meaning)
  // The return value is available at once, but the call to the host may come later, so the
  // responses are polled.
  await expect
    .poll(() => host.called('resolveThreadServerRequest').map(({ response }) => response))
    .toEqual(responses)
})

it('focuses the field for a custom answer when the user sends its number', async () => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  showChat({ status: 'needs_reply' })
  const requestId = `r${(count += 1)}`
  const request = { requestId, threadId: 't1', requestType: 'tool_user_input', payload: oneQuestion }
  await render(
    <div data-compose-dock="t1">
      <RuntimeRequestDock threadId="t1" request={{ ...request, receivedAt: '' }} />
    </div>,
  )
  // Choosing Rye first makes sure that a complete answer exists. If the number 2 submitted the
  // form instead of moving the focus, the host would receive that answer and the last check would
  // fail.
  await page.getByRole('option', { name: 'Rye' }).click()
  // The result is `given` although nothing is sent. The number has done its work by focusing the
  // field, so it must not stay in the composer or go to the agent.
  expect(answerByNumber('t1', { segments: [{ kind: 'text', content: '2' }], attachments: [] })).toBe('given')
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  expect(host.called('resolveThreadServerRequest')).toEqual([])
})

it('requires a second Enter if the user typed a number before the question appeared', async () => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  const request = await open('permission', { summary: 'Bake?', options })
  // The request now counts as received at this moment. Less than `UNREAD_MS`, one second, has
  // passed when the number is sent, so it can't have been meant for this question.
  const asked = { ...request, receivedAt: new Date().toISOString() }
  useAppStore.setState({ runtimeRequestsByThread: { t1: [asked] } })
  // `open` renders the dock without the wrapper that `answerByNumber` looks for, so the dock is
  // rendered again inside one, with the new time of arrival.
  await cleanup()
  await render(
    <div data-compose-dock="t1">
      <RuntimeRequestDock threadId="t1" request={asked} />
    </div>,
  )
  const content = { segments: [{ kind: 'text' as const, content: '1' }], attachments: [] }
  // The first attempt only remembers the id of the request and notifies the user. The second one
  // finds the same id remembered and gives the answer, even if the second hasn't passed yet.
  expect(answerByNumber('t1', content)).toBe('kept')
  expect(host.called('resolveThreadServerRequest')).toEqual([])
  expect(answerByNumber('t1', content)).toBe('given')
})

it('names the helper that asks, and shows its command only once', async () => {
  const details = { toolName: 'Bash', input: { command: 'make bread' } }
  await open('permission', { summary: 'Baker: make bread', asker: 'Baker', details, options })
  await expect.element(page.getByText('Baker: Run this command?', { exact: true })).toBeVisible()
  // The command is contained in both the summary and the tool's input. Counting its occurrences
  // makes sure that the summary isn't repeated when it only adds the name of the helper.
  expect(document.querySelector('[data-runtime-request]')?.textContent.match(/make bread/g)).toHaveLength(1)
})

// After the details, each row lists the texts that must appear and then those that must not. What
// changes the effect of a call is shown, such as `args`, `env` or `stdin`. What only repeats
// something is left out: `commands` holds the same command again, and a `cwd` equal to the
// thread's folder says nothing new. The same path as an argument stays, and so does a `stdin` that
// happens to equal the command, because they must be compared by meaning and not by value.
it.each<[string, object, string[], string[]]>([
  [
    'command',
    {
      toolName: 'execute',
      input: {
        command: 'make bread',
        args: ['--force'],
        env: { OVEN: 'hot' },
        stdin: 'yes',
        workingDirectory: '/srv/live',
        commands: ['make bread'],
        timeout: 500,
        run_in_background: false,
      },
    },
    ['args: ["--force"]', 'env: {"OVEN":"hot"}', 'stdin: yes', '/srv/live'],
    ['commands', 'timeout', 'run_in_background'],
  ],
  [
    "command whose input contains its own name and the thread's folder",
    { toolName: 'execute', input: { command: 'yes', args: ['/code/p1'], stdin: 'yes', cwd: '/code/p1' } },
    ['args: ["/code/p1"]', 'stdin: yes'],
    ['cwd', 'In the folder'],
  ],
  [
    'tool call whose input is plain text',
    { toolName: 'deploy', input: '--all production' },
    ['--all production'],
    [],
  ],
  [
    'command whose folder is given only in a note',
    { toolName: 'execute', input: { command: 'make' }, text: '[in /srv/live] (Bake) [background]' },
    ['In the folder: /srv/live', '(Bake) [background]'],
    [],
  ],
  [
    'call of another tool',
    { toolName: 'mcp__oven__clean', input: { path: '/srv', description: 'All', dryRun: false, force: true } },
    ['/srv', 'description: All', 'dryRun: false', 'force: true'],
    ['path:'],
  ],
  [
    'task',
    { toolName: 'Task', input: { subagent_type: 'baker', prompt: 'Bake', tools: ['Bash'] } },
    ['Bake', 'tools: ["Bash"]'],
    ['subagent_type'],
  ],
])('shows all relevant details of a %s, and no others', async (_what, details, shown, needless) => {
  await open('permission', { summary: 'Bake', details, options })
  const text = document.querySelector('[data-runtime-request]')?.textContent ?? ''
  // Filtering the lists, instead of checking one text after another, makes a failure name all the
  // parts that are missing. The line below does the same for parts that shouldn't be there.
  expect(shown.filter((part) => !text.includes(part))).toEqual([])
  expect(needless.filter((part) => text.includes(part))).toEqual([])
})

it("shows the folder of a command only if it would run outside the thread's folder", async () => {
  const ask = (cwd: string) =>
    open('permission', {
      summary: 'rm -rf build',
      details: { toolName: 'Bash', input: { command: 'rm -rf build', cwd } },
      options,
    })
  await ask('/srv/live')
  await expect.element(page.getByText('/srv/live')).toBeVisible()
  // Without this, the first dock would stay on the page, and `querySelector` below would find it
  // instead of the second one.
  await cleanup()
  const { projects } = useAppStore.getState()
  const own = projectLocationPath(projects[0]!.location)
  // The slashes at the end make the path differ as a string, though it is the same folder. A plain
  // comparison would therefore show a folder that the user doesn't need to see.
  await ask(`${own}//`)
  expect(document.querySelector('[data-runtime-request]')?.textContent).not.toContain('In the folder')
})

it('ignores clicks on a request that has just appeared, as they may be meant for the previous one', async () => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  await open('permission', { summary: 'Bake?', options })
  const button = page.getByText('Wheat')
  // Asks the browser which element a press near the button's top left corner would reach. This
  // works without pressing, so the check itself can't send an answer.
  const hitsButton = () => {
    const { x, y } = button.element().getBoundingClientRect()
    return document.elementFromPoint(x + 2, y + 2) === button.element()
  }
  const dock = document.querySelector<HTMLElement>('[data-runtime-request]')!
  // The request ignores presses during its opening animation. That may have ended already, so restart it.
  dock.style.animation = 'none'
  // Reading the animations forces the browser to apply the style `none`. Without a read between
  // the two assignments, it would see no change and wouldn't start the animation again.
  expect(dock.getAnimations()).toEqual([])
  dock.style.animation = ''
  const [arrival] = dock.getAnimations()
  // The animation is stopped at 300 ms, so the result doesn't depend on how fast the test runs.
  arrival!.pause()
  arrival!.currentTime = 300
  expect(hitsButton()).toBe(false)
  arrival!.play()
  await button.click()
  await expect.poll(() => host.called('resolveThreadServerRequest')).toHaveLength(1)
})

it('sends only one answer at a time, and allows another one after the host has refused the first', async () => {
  const answers: (() => void)[] = []
  // Each call to the host adds two functions, first the one that accepts the answer and then the
  // one that refuses it. The test decides with them when and how the host replies.
  const answered = () => new Promise<void>((resolve, reject) => answers.push(resolve, reject))
  const host = startFakeHost({ resolveThreadServerRequest: answered })
  const request = await open('permission', { summary: 'Bake?', options })
  await page.getByText('Wheat').click()
  // The composer can answer the same request, but not while another answer is being sent.
  expect(await answerRequest('t1', request, { optionId: 'Rye' }, 'answered')).toBe(false)
  // Two functions mean that one call has arrived. If the attempt to answer with Rye had reached
  // the host as well, there would be four.
  await expect.poll(() => answers).toHaveLength(2)
  // Refuses the first answer. The buttons must become usable again, or the user could no longer
  // answer the request at all.
  answers[1]!()
  await expect.element(page.getByRole('button', { name: 'Rye' })).toBeEnabled()
  await page.getByText('Rye').click()
  await expect
    .poll(() => host.called('resolveThreadServerRequest').map(({ response }) => response))
    .toEqual([{ optionId: 'Wheat' }, { optionId: 'Rye' }])
})

it('shows what is missing when the user submits an incomplete answer', async () => {
  const questions = [{ id: 'name', question: 'Whose bakery?' }]
  await open('tool_user_input', { summary: 'Tell me', details: { userInputForm: { questions } } })
  const reason = page.getByRole('tooltip', { name: 'Answer all required questions first' })
  // `force` presses at once, without the checks that a normal click waits for, since the press has
  // to happen while the answer is still incomplete.
  await page.getByText('Submit').click({ force: true })
  await expect.element(reason).toBeVisible()
  await page.getByRole('textbox').fill('Robin')
  await expect.element(reason).not.toBeInTheDocument()
})

it('shows the preview of a choice with its original spacing', async () => {
  const preview = '┌────┬──────┐\n│ ≡  │ Loaf │\n└────┴──────┘'
  const questions = [{ question: 'Which layout?', options: [{ label: 'Sidebar', preview }] }]
  await open('tool_user_input', { summary: 'Tell me', details: { userInputForm: { questions } } })
  const option = page.getByRole('option', { name: 'Sidebar' })
  await expect.element(option).toBeVisible()
  // `innerText` follows the layout, so it loses spaces and line breaks that the styles collapse.
  // `textContent` would contain the preview even if it was displayed on a single line.
  expect((option.element() as HTMLElement).innerText).toContain(preview)
})

it('inserts a line break with Enter on a phone, and sends nothing', async () => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  // Matches whatever media query is asked, so the page takes the device for a phone. The empty
  // listener methods let code subscribe to changes as usual.
  const isTouched = { matches: true, addEventListener() {}, removeEventListener() {} }
  const media = vi.spyOn(window, 'matchMedia').mockReturnValue(isTouched as unknown as MediaQueryList)
  // The viewport attributes are derived from the media queries, so they have to be computed again
  // after the mock is in place.
  refreshViewportAttributes()
  const questions = [{ id: 'name', question: 'Whose bakery?' }]
  await open('tool_user_input', { summary: 'Tell me', details: { userInputForm: { questions } } })
  await page.getByRole('textbox').fill('Robin')
  await userEvent.keyboard('{Enter}')
  // Restore the real `matchMedia` first and then refresh. In the other order the attributes would
  // be computed from the mock again, and the following tests would run as if on a phone.
  media.mockRestore()
  refreshViewportAttributes()
  await expect.element(page.getByRole('textbox')).toHaveValue('Robin\n')
  expect(host.called('resolveThreadServerRequest')).toEqual([])
})

it('sends a custom choice that was typed but not added', async () => {
  const host = startFakeHost({ resolveThreadServerRequest: () => undefined })
  const flours = { type: 'array', items: { enum: ['Rye', 'Oats'] }, allowCustom: true }
  const requestedSchema = { type: 'object', properties: { flours } }
  await open('permission', { details: { mode: 'form', message: 'Which?', requestedSchema } })
  await page.getByText('Rye').click()
  // The text is neither confirmed with Enter nor added by a button. Submit must pick it up from
  // the field and append it to the selected choices, which gives Rye and Spelt.
  await page.getByRole('textbox').fill('Spelt')
  await page.getByText('Submit').click()
  await expect
    .poll(() => host.called('resolveThreadServerRequest')[0])
    .toMatchObject({ response: { content: { flours: ['Rye', 'Spelt'] } } })
})

// Questions and forms are described by different payloads, so both are tested for the same
// behavior: a single answer is either a choice or a typed text, and switching to one sets the
// other aside.
it.each([
  [
    'a question',
    'tool_user_input',
    { userInputForm: { questions: [{ question: 'Which flour?', options: [{ label: 'Rye' }] }] } },
  ],
  [
    'a form',
    'elicitation',
    {
      mode: 'form',
      message: 'Tell me',
      requestedSchema: { properties: { flour: { type: 'string', enum: ['Rye'], allowCustom: true } } },
    },
  ],
])(
  'a click on the text field of %s restores the typed answer that a choice had replaced',
  async (_what, type, details) => {
    await open(type, { summary: 'Tell me', details })
    const own = page.getByRole('textbox')
    await own.fill('Half rye, half wheat')
    await page.getByRole('option', { name: 'Rye' }).click()
    await expect.element(own).toHaveValue('')
    // A click on the empty field counts as returning to the typed answer. The text comes back and
    // Rye is deselected, so that there is only one answer again.
    await own.click()
    await expect.element(own).toHaveValue('Half rye, half wheat')
    await expect.element(page.getByRole('option', { name: 'Rye' })).toHaveAttribute('aria-selected', 'false')
    // Once the user has deleted the typed answer, another click doesn't restore it.
    await own.fill('')
    await own.click()
    // The keyboard adds to what the field contains, while `fill` would replace it. The value is
    // exactly `Oats` only if the click before didn't bring the old text back.
    await userEvent.keyboard('Oats')
    await expect.element(own).toHaveValue('Oats')
  },
)

it('restores the selected choices when the typed answer that replaced them is deleted', async () => {
  const options = [{ label: 'Rye' }, { label: 'Oats' }]
  const questions = [{ question: 'Which flours?', multiSelect: true, options }]
  await open('tool_user_input', { summary: 'Tell me', details: { userInputForm: { questions } } })
  const own = page.getByRole('textbox')
  const chosen = () => page.getByRole('option', { selected: true }).elements().length
  await page.getByText('Rye').click()
  await page.getByText('Oats').click()
  await own.fill('x')
  // A typed answer takes the place of the choices, but they are remembered. Deleting the text
  // brings both back, so a key pressed by accident doesn't cost the user the selection.
  await expect.poll(chosen).toBe(0)
  await own.fill('')
  await expect.poll(chosen).toBe(2)
  await own.fill('Spelt')
  // The opposite direction: selecting Rye and deselecting it again leaves no choice, and then the
  // typed answer must be in the field.
  await page.getByText('Rye').click()
  await page.getByText('Rye').click()
  await expect.element(own).toHaveValue('Spelt')
})

it('shows a long field title in full', async () => {
  const title = 'Which flour shall the bakery order for the bread of next week?'
  const properties = { flour: { type: 'string', title, description: 'Flour' }, note: { type: 'string' } }
  const requestedSchema = { type: 'object', properties }
  await open('permission', { details: { mode: 'form', message: 'Tell me', requestedSchema } })
  await expect.element(page.getByRole('tab').first()).toBeVisible()
  // A text that is cut off is wider than its box, so its `scrollWidth` exceeds its `clientWidth`.
  const isWhole = (shown: Element) => shown.scrollWidth <= shown.clientWidth
  // The title may occur more than once, for example shortened in a tab. It is enough if one
  // occurrence is shown in full.
  expect(page.getByText(title, { exact: true }).elements().some(isWhole)).toBe(true)
})

it("a click on a question's tab focuses its answer field", async () => {
  const questions = ['Whose bakery?', 'Which town?'].map((question) => ({ id: question, question }))
  await open('tool_user_input', { summary: 'Tell me', details: { userInputForm: { questions } } })
  const steps = page.getByRole('tab')
  await page.getByRole('textbox', { name: 'Whose bakery?' }).click()
  await userEvent.keyboard('Robin')
  await steps.last().click()
  // The field isn't clicked first. The text can arrive there only if the click on the tab has
  // moved the focus into it.
  await userEvent.keyboard('Hull')
  await expect.element(page.getByRole('textbox', { name: 'Which town?' })).toHaveValue('Hull')
  // Shift and Tab lead from the field back to the tabs, where the arrow key selects the previous
  // question. Here the focus has to stay on the tab, unlike after a click, or the next arrow key
  // would move the cursor in the text field.
  await userEvent.tab({ shift: true })
  await userEvent.keyboard('{ArrowLeft}')
  await expect.element(page.getByRole('textbox', { name: 'Whose bakery?' })).toBeVisible()
  await expect.element(steps.first()).toHaveFocus()
})

it('stores unfinished answers, except secret ones', async () => {
  const questions = [
    { id: 'name', question: 'Whose bakery?' },
    { id: 'key', question: 'Which key?', isSecret: true },
  ]
  await open('tool_user_input', { summary: 'Tell me', details: { userInputForm: { questions } } })
  await page.getByRole('textbox').fill('Robin')
  await page.getByRole('tab').last().click()
  await page.getByLabelText('Which key?').fill('rye-123')
  // Joins all stored values, so the test doesn't depend on the key under which a draft is saved.
  const stored = () => Object.values<string>(localStorage).join()
  // Waiting for the normal answer first proves that drafts are being saved. Otherwise the secret
  // one could be missing just because nothing had been stored yet.
  await expect.poll(stored).toContain('Robin')
  expect(stored()).not.toContain('rye-123')
})

/**
 * The second question is secret. The tests fill it in too, to show that its answer never becomes
 * part of the text that is offered.
 */
const FLOUR = [
  { id: 'flour', question: 'Which flour?', options: [{ label: 'Rye' }] },
  { id: 'key', question: 'Which key?', isSecret: true },
]
/**
 * A locator searches the page each time it is used, so this one can be shared by tests that render
 * the notice later.
 */
const offer = page.getByText('The agent is no longer waiting for the answer you were writing.')
const closeRequests = () => useAppStore.setState({ runtimeRequestsByThread: { t1: [] } })

/** Checks whether the text that the user had typed is offered above the composer. */
async function expectOffer(isOffered: boolean): Promise<void> {
  await render(<StrandedAnswerNotices threadId="t1" />)
  if (isOffered) await expect.element(offer).toBeVisible()
  else {
    // Directly after rendering, the notice could be missing only because work is still pending, so
    // wait before concluding that it won't appear.
    await settled()
    await expect.element(offer).not.toBeInTheDocument()
  }
}

// A closed request alone doesn't decide what happens to the typed `Spelt`. As long as the history
// hasn't been read, nobody knows whether the answer arrived, so the draft is kept without an
// offer. If the history records `Rye`, another answer won and the text is offered. If it records
// `Spelt`, the agent has the text already and the draft is deleted.
it.each<['keeps' | 'offers to restore' | 'deletes', string, (requestId: string) => unknown]>([
  ['keeps', 'nobody has answered', () => undefined],
  ['keeps', 'its history is still being read', () => (closeRequests(), forgetHistoryHydrated('t1'))],
  [
    'offers to restore',
    'another device answered it',
    (id) => (closeRequests(), noteAnswer(id, FLOUR, 'Rye')),
  ],
  ['offers to restore', 'the agent has ended', () => (closeRequests(), showChat({ status: 'error' }))],
  [
    'deletes',
    'the answer had arrived before the page was closed',
    (id) => (closeRequests(), noteAnswer(id, FLOUR, 'Spelt')),
  ],
  [
    'deletes',
    'the user then selected a choice',
    async () => {
      // The form is showing the tab of the secret question at this point. Selecting Rye replaces
      // the typed text, so after the request has closed there are no words left to rescue.
      await page.getByRole('tab').first().click()
      await page.getByText('Rye').click()
      closeRequests()
    },
  ],
])('%s the typed answer to a question if %s', async (outcome, _case, close) => {
  const isOffered = outcome === 'offers to restore'
  const { requestId } = await open('tool_user_input', {
    summary: 'Tell me',
    details: { userInputForm: { questions: FLOUR } },
  })
  await page.getByRole('textbox').fill('Spelt')
  await page.getByRole('tab').last().click()
  await page.getByLabelText('Which key?').fill('rye-123')
  // This has to come before `close`, because one of the cases marks the history as unread again.
  markHistoryHydrated('t1')
  await close(requestId)
  // The form is removed first, so the offer has to be made from the stored draft and not from a
  // form that is still on the page.
  await cleanup()
  await expectOffer(isOffered)
  // If no answer is offered, its draft must be deleted, unless the question may still be open.
  const isOpen = !isOffered && givenAnswers('t1')[requestId] !== undefined
  // Tells the two cases without an offer apart: the draft still exists for `keeps` and is gone for
  // `deletes`. For an offered answer the value is false anyway.
  expect(isOpen).toBe(outcome === 'keeps')
  if (!isOffered) return
  await page.getByRole('button', { name: 'Discard' }).click()
  await expect.element(offer).not.toBeInTheDocument()
  // Discarding has removed the draft, so the notice can return only if the undo action puts it
  // back. Restore is then pressed on that recovered draft.
  undo()
  await page.getByRole('button', { name: 'Restore' }).click()
  await expect.element(offer).not.toBeInTheDocument()
  // The composer receives the question together with the answer, so that the text makes sense as a
  // message. The secret question is missing altogether.
  expect(useComposerInputInboxStore.getState().drain('t1')).toEqual([
    [{ kind: 'text', content: 'Which flour?\nSpelt' }],
  ])
})

it.each([
  [
    'offers to restore the answer if another device answered first',
    new RemoteRequestError('Closed', 409, REQUEST_CLOSED_CODE),
    true,
  ],
  ['does not offer to restore the answer if the agent received it', undefined, false],
])('when a request closes while its answer is being sent, %s', async (_, refusal, isOffered) => {
  let answer = () => {}
  // Hands the decision about the promise to the test. Calling `answer` refuses the answer in the
  // first case, with the error of a request that is already closed, and accepts it in the second.
  const isSent = new Promise<void>((done, fail) => (answer = () => (refusal ? fail(refusal) : done())))
  startFakeHost({ resolveThreadServerRequest: () => isSent })
  await open('tool_user_input', {
    summary: 'Tell me',
    details: { userInputForm: { questions: FLOUR.slice(0, 1) } },
  })
  await page.getByRole('textbox').fill('Spelt')
  await page.getByRole('button', { name: 'Submit' }).click()
  markHistoryHydrated('t1')
  // The request disappears while its answer is still on the way. Nothing may be offered yet,
  // because the text could still reach the agent and would then be sent twice.
  closeRequests()
  await expectOffer(false)
  answer()
  // The notices rendered by `expectOffer` above are still on the page, so they have to react to
  // the refusal without being rendered again. If the answer was accepted, its draft must be
  // deleted instead.
  if (isOffered) await expect.element(offer).toBeVisible()
  else await expect.poll(() => givenAnswers('t1')).toEqual({})
})

// These questions belong to a message of the agent and not to a request, so a later message of the
// user closes them. The typed reply is `Spelt`. A message without an answer or with the answer
// `Rye` leaves it unsent, while a recorded `Spelt` shows that it has arrived.
it.each([
  ['offers', 'another message', undefined],
  ['offers', 'another answer', 'Rye'],
  ['does not offer', 'that same answer, sent from a page that was closed', 'Spelt'],
])(
  '%s to restore a typed reply if its questions were closed by %s',
  async (offers, closedBy, customAnswer) => {
    showChat({ status: 'idle' })
    useAppStore.setState({ runtimeRequestsByThread: {} })
    const show = (itemId: string, itemType: string, payload: Record<string, unknown>) =>
      useAppStore.getState().applyRuntimeEvent('t1', start(itemId, itemType, payload))
    const question = 'Which flour?'
    // Contains the name of the case, so the cases don't share a message or the draft that belongs
    // to it.
    const sourceItemId = `asked before ${closedBy}`
    show(sourceItemId, 'assistant_message', { replyForm: { questions: [{ question }] } })
    markHistoryHydrated('t1')
    await render(<MessageReplies threadId="t1" />)
    await page.getByRole('textbox').fill('Spelt')
    await expectOffer(false)
    const questionAnswer = { sourceItemId, questions: [{ question, selected: [], customAnswer }] }
    show(`after ${sourceItemId}`, 'user_message', {
      content: [{ kind: 'text', text: 'Bake' }],
      ...(customAnswer && { questionAnswer }),
    })
    // Removes the form and the notices of the first check, so that the second check sees only
    // newly rendered ones.
    await cleanup()
    await expectOffer(offers === 'offers')
  },
)

it('offers to restore the comments on a plan if the plan was answered without them', async () => {
  // On a slow connection, the request closes long before the host confirms that it has accepted the answer.
  startFakeHost({ resolveThreadServerRequest: () => new Promise((done) => setTimeout(done, 500)) })
  const sent: string[] = []
  const onSubmitPlanFeedback = async (prompt: string) => void sent.push(prompt)
  const details = { toolName: 'ExitPlanMode', input: { plan: 'Bake' } }
  markHistoryHydrated('t1')
  // The first round sends the comments with the button for a revision. The second closes the plan
  // and presses Deny, which answers the request without them. Only these comments are lost to the
  // agent and need an offer.
  for (const press of ['Ask for a revision', 'Close']) {
    await open('permission', { summary: 'Plan', details }, { onSubmitPlanFeedback })
    await page.getByText('Review the plan').click()
    await page.getByRole('textbox').fill(`Rye first, then ${press}`)
    await page.getByRole('button', { name: press }).last().click()
    if (press === 'Close') await page.getByText('Deny').click()
    closeRequests()
    await cleanup()
    // The host takes 500 ms to confirm, so at this point it isn't known yet what became of the
    // comments. In the second round the offer appears after that.
    await expectOffer(false)
    if (press === 'Close') await expect.element(offer).toBeVisible()
    else await expect.poll(() => sent).toEqual([expect.stringContaining('Rye first, then Ask')])
  }
  // Only the draft of the second round is left. The comments of the first were delivered, so their
  // draft must be gone.
  expect(Object.values(givenAnswers('t1'))).toEqual([expect.stringContaining('Rye first, then Close')])
})

it('lets the user scroll to all answers to a plan on a phone', async () => {
  await page.viewport(360, 400)
  // Runs even if the test fails, so the small viewport can't affect the tests that follow.
  onTestFinished(() => page.viewport(1280, 800))
  const details = { toolName: 'ExitPlanMode', input: { plan: 'Bake' } }
  // Six answers are more than fit into a screen that is 400 pixels high, so the group has to
  // scroll.
  const breads = ['Rye', 'Wheat', 'Oats', 'Spelt', 'Barley', 'Corn'].map(optionOf)
  await open('permission', { summary: 'Plan', details, options: breads })
  const answers = page.getByRole('group', { name: 'Answers' }).element()
  // What overflows at the top, where it can't be scrolled to, doesn't count as `scrollHeight`.
  expect(answers.scrollHeight).toBeGreaterThan(answers.clientHeight)
})

it('updates a plan when its file changes', async () => {
  let content = 'Bake rye'
  // The host reads the variable at each call, so changing it below acts like an edit of the file.
  // `modifiedAtMs` stays the same, so the new text has to show up even though the time of the
  // change doesn't differ.
  startFakeHost({ readExternalFile: () => ({ path: '', status: 'ready', modifiedAtMs: 1, content }) })
  const input = { plan: content, planFilePath: '/plans/bake.md' }
  await open('permission', { summary: 'Plan', details: { toolName: 'ExitPlanMode', input } })
  await expect.element(page.getByText('Bake rye')).toBeVisible()
  // Nothing tells the page about the change. The dock has to read the file again by itself.
  content = 'Bake spelt'
  await expect.element(page.getByText('Bake spelt')).toBeVisible()
})

/** Adds an answered request to the history, as the host stores it. */
function noteAnswer(requestId: string, questions: { question: string }[], customAnswer?: string): void {
  // Each question gets the same custom answer, and no choice counts as selected. The request's id
  // appears only in the id of the history item, so the prefix `question-` has to stay for the two
  // to be matched.
  const record = questions.map(({ question }) => ({ question, selected: [], customAnswer }))
  useAppStore.getState().hydrateThreadRuntimeItems('t1', [
    {
      id: `question-${requestId}`,
      type: 'question_answer',
      state: 'completed',
      streams: {},
      payload: { questions: record },
    },
  ])
}
