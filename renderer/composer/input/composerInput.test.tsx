/*
 * Tests the composer input in a real browser. `open` renders `Host`, which joins the input with
 * the slash command list, and returns the editor handle, its element, spies and a paste helper.
 * Keys and clicks go through the browser driver, input methods through the DevTools protocol, and
 * pastes through synthetic events. Most tests then compare the serialized segments with an
 * expected list, which covers text and chips together. `open` also sets the default results of the
 * mocked file search, so a test with its own results must set them after that call.
 */
import { createRef, type RefObject } from 'react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { randomNumbers } from '../../../e2e/harness/randomNumbers.ts'
import { drainComposerInputInbox } from '../inbox/drainComposerInputInbox.ts'
import { useComposerInputInboxStore } from '../inbox/useComposerInputInboxStore.ts'
import type { ComposerInputHandle } from '../types.ts'
import { rangeOffsets, selectOffsets } from './caret.ts'
import { ComposerInput, type ComposerInputProps } from './ComposerInput.tsx'
import { SlashCommandList } from './slash/SlashCommandList.tsx'
import { useSlashList } from './slash/useSlashList.ts'

/**
 * `vi.mock` is moved above the imports, so its factory can only use a variable that is created by
 * `vi.hoisted`.
 */
const search = vi.hoisted(() => vi.fn())
vi.mock('../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  // The name of the call is ignored: whatever is asked through this function, `search` answers it
  // and gets only the query. The other exports of the module stay real.
  callHost: (_name: string, { query }: { query: string }) => search(query),
}))

const text = (content: string): PromptSegment => ({ kind: 'text', content })
const file = (path: string): PromptSegment => ({ kind: 'file', path })
const found = (...paths: string[]) => ({ entries: paths.map((path) => ({ type: 'file', path, name: path })) })
const skill = {
  kind: 'skill',
  name: 'audit',
  invocation: '$audit',
  provider: 'Us',
  scope: 'project',
} as const
/**
 * "/rev" matches both `review` and `preview`. The tests expect `review` first, although it comes
 * second here, and `preview` after one ArrowDown.
 */
const commands: SlashCommandEntry[] = [
  { id: 'preview', label: 'preview' },
  { id: 'review', label: 'review' },
  {
    id: 'audit',
    label: 'audit',
    section: 'skills',
    skillName: 'audit',
    skillInvocation: '$audit',
    skillProvider: 'Us',
    skillScope: 'project',
  },
  // A skill from the agent's own list.
  { id: '$tour', label: '$tour', section: 'skills', skillName: 'tour', skillInvocation: '$tour' },
]
const UNDO = '{Control>}z{/Control}'
const REDO = '{Control>}{Shift>}z{/Shift}{/Control}'
const BREAK = '{Shift>}{Enter}{/Shift}'

/**
 * The test's props are spread last, so they can replace the handlers of the slash list. The focus
 * is set on mount, which lets tests type without a click.
 */
function Host({ handle, ...props }: ComposerInputProps & { handle: RefObject<ComposerInputHandle | null> }) {
  const slash = useSlashList(commands, handle)
  return (
    <div data-quorvane-composer="" style={{ width: 300 }}>
      <div data-composer-input-anchor="">
        <ComposerInput
          ref={handle}
          autoFocus
          onInterceptKey={slash.handleKey}
          {...slash.inputProps}
          {...props}
        />
      </div>
      <SlashCommandList {...slash.listProps} appearance="popover" />
    </div>
  )
}

async function open(props: Partial<ComposerInputProps> = {}) {
  search.mockImplementation(async () => found('a.ts', 'b.ts'))
  const handle = createRef<ComposerInputHandle>()
  const [onSubmit, onTextChange] = [vi.fn(), vi.fn()]
  await render(
    <Host
      handle={handle}
      projectLocation={{ kind: 'posix', path: '/p' }}
      onSubmit={onSubmit}
      onTextChange={onTextChange}
      {...props}
    />,
  )
  const editor = handle.current!
  const element = page.getByRole('textbox').element() as HTMLElement
  // The browser pastes nothing by itself for a synthetic event. Text therefore appears only if the
  // editor handles the event.
  function paste(fill: (data: DataTransfer) => void): void {
    const clipboardData = new DataTransfer()
    fill(clipboardData)
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  }
  // `content` is taken off its object, so `serializeSegments` has to work without `this`. It reads
  // the editor anew on each call, which is why it can be given to `expect.poll`.
  return { editor, element, onSubmit, onTextChange, paste, content: editor.serializeSegments }
}

const { keyboard } = userEvent

it('Enter sends the message unless it is empty', async () => {
  const { onSubmit } = await open()
  // The first Enter meets only two spaces, which count as empty. After they are deleted,
  // Shift+Enter breaks the line and the last Enter sends, so there is exactly one call.
  await keyboard(`  {Enter}{Backspace}{Backspace}one${BREAK}two{Enter}`)
  expect(onSubmit.mock.calls).toEqual([[[text('one\ntwo')]]])
})

it('sends an attachment without any text', async () => {
  const { onSubmit } = await open({ hasAttachments: true })
  await keyboard('{Enter}')
  // One call with one argument, an empty list of segments.
  expect(onSubmit.mock.calls).toEqual([[[]]])
})

it.each([
  ['an empty line', 'a{Enter}{Enter}b', 'a\n\nb'],
  ['emptying the last line', 'a{Enter}b{Backspace}', 'a\n'],
  ['deleting a line break', 'a{Enter}{Backspace}b', 'ab'],
  ['a line break inside a word', 'ab{ArrowLeft}{Enter}c', 'a\ncb'],
  ['an empty first line', '{Enter}a', '\na'],
  ['deleting everything', 'a{Enter}{Backspace}{Backspace}', ''],
  ['the shortcut for bold text', 'a{Control>}b{/Control}c', 'ac'],
])('the text that is sent matches what the user sees after %s', async (_name, keys, expected) => {
  const { element, onTextChange } = await open({ submitOnEnter: false })
  await keyboard(keys)
  expect(onTextChange).toHaveBeenLastCalledWith(expected)
  // A leftover line break element would make `:empty` fail, so the editor must have no child nodes
  // once its text is gone.
  expect(element.matches(':empty')).toBe(expected === '')
  expect(element.querySelector('b, div')).toBeNull()
})

it('reads line breaks correctly even if the browser inserts them as blocks', async () => {
  const { content } = await open()
  await keyboard('a')
  // oxlint-disable-next-line typescript/no-deprecated -- edits as the browser does, without asking first
  for (let count = 0; count < 2; count++) document.execCommand('insertParagraph')
  await keyboard('b')
  // Two inserted blocks make two line breaks. The empty block in the middle must not count twice.
  expect(content()).toEqual([text('a\n\nb')])
})

it('turns a mention into a chip, which arrow keys and Backspace treat as one character', async () => {
  const { content, onSubmit } = await open()
  await keyboard('see @')
  await expect.element(page.getByRole('option', { name: 'b.ts' })).toBeVisible()
  // ArrowUp on the first of the two matches wraps around to the last one, `b.ts`. The chip is
  // inserted with a space after it.
  await keyboard('{ArrowUp}{Enter}')
  expect(onSubmit).not.toHaveBeenCalled()
  // The first ArrowLeft passes the space and the second the whole chip, so "x" lands before it.
  // One ArrowRight passes the chip again, and "y" lands between the chip and the space.
  await keyboard('{ArrowLeft}{ArrowLeft}x{ArrowRight}y')
  expect(content()).toEqual([text('see x'), file('b.ts'), text('y ')])
  await keyboard('{Backspace}{Backspace}')
  expect(content()).toEqual([text('see x ')])
  // Undo brings back only the chip, not the "y" that was deleted before it. The caret is behind
  // the chip again, where "z" appears.
  await keyboard(`${UNDO}z`)
  expect(content()).toEqual([text('see x'), file('b.ts'), text('z ')])
})

it.each<[string, PromptSegment, string]>([
  ['a file', file('notes.ts'), 'notes.ts'],
  ['a command', skill, 'audit'],
])(
  'a click on the chip of %s puts the caret beside it, and a double click selects it',
  async (_name, chip, label) => {
    const { editor, content } = await open()
    editor.restoreFromSegments([text('see '), chip, text(' now')])
    const shown = page.getByText(label, { exact: true })
    // The click lands 2 pixels into the label, close to the start of the chip, so the caret
    // belongs before it.
    await shown.click({ position: { x: 2, y: 5 } })
    await keyboard('x')
    expect(content()).toEqual([text('see x'), chip, text(' now')])
    await shown.dblClick()
    await keyboard('y')
    expect(content()).toEqual([text('see xy now')])
    await keyboard(UNDO)
    // The undo brings the chip back. Select all must then cover the whole prompt, even though the
    // last click was on a chip.
    await shown.click()
    await keyboard('{Control>}a{/Control}z')
    expect(content()).toEqual([text('z')])
  },
)

it('a click on a quote puts the caret after it', async () => {
  const quote: PromptSegment = { kind: 'text', content: 'their words', selection: true }
  const { editor, content } = await open()
  editor.restoreFromSegments([text('see '), quote, text(' now')])
  await page.getByRole('button', { name: 'their words' }).click()
  await keyboard('x')
  expect(content()).toEqual([text('see '), quote, text('x now')])
})

it('returns the focus to the prompt after the user has read a quote in a narrow window', async () => {
  await page.viewport(600, 800)
  // Runs even if the test fails. Otherwise the tests after it would run in the narrow window.
  onTestFinished(() => page.viewport(1280, 800))
  const { editor, content } = await open()
  const quote: PromptSegment = { kind: 'text', content: 'their words', selection: true }
  editor.restoreFromSegments([quote, text(' mean')])
  await page.getByRole('button', { name: 'their words' }).click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  await keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  await keyboard('x')
  // The "x" goes to the end of the text and not beside the quote that was clicked.
  expect(content()).toEqual([quote, text(' meanx')])
})

it('ignores late results of an older file search, and suggests nothing for an @ inside a word', async () => {
  await open()
  let answerLate = (_answer: unknown) => {}
  search.mockImplementation((query: string) =>
    query === 'o' ? new Promise((resolve) => (answerLate = resolve)) : Promise.resolve(found(`${query}.md`)),
  )
  await keyboard('@o')
  // Without this wait, "k" could be typed before the search for "o" has started. `answerLate`
  // would then still do nothing, and the test would pass without a late result.
  await expect.poll(() => search).toHaveBeenCalledWith('o')
  await keyboard('k')
  await expect.element(page.getByRole('option', { name: 'ok.md' })).toBeVisible()
  answerLate(found('old.md'))
  await keyboard('{ArrowDown}')
  // The locator has no name, so a second option in the list would make it fail too.
  await expect.element(page.getByRole('option')).toHaveTextContent('ok.md')
  await keyboard(' mail@')
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
})

it('Enter waits for a running file search before it inserts the first match', async () => {
  const { content, onSubmit } = await open()
  search.mockImplementation(async (query: string) => found(query ? `${query}.md` : 'first.md'))
  await keyboard('see @')
  await expect.element(page.getByRole('option', { name: 'first.md' })).toBeVisible()
  // Enter follows the last letter at once, when the list may still show `first.md`. The match for
  // the complete word has to be inserted, which happens later, so the content is polled.
  await keyboard('notes{Enter}')
  await expect.poll(content).toEqual([text('see '), file('notes.md'), text(' ')])
  expect(onSubmit).not.toHaveBeenCalled()
})

it('shows why a file search failed until another search succeeds', async () => {
  const { onSubmit } = await open()
  // The searches for an empty query and for "ab" fail, and only the one for "a" succeeds. The
  // alert must therefore appear, go away and come back.
  search.mockImplementation(async (query: string) => {
    if (query === 'a') return found('a.ts')
    throw new Error('The folder is gone.')
  })
  await keyboard('@')
  const alert = page.getByRole('alert')
  await expect.element(alert).toHaveTextContent('The folder is gone.')
  await keyboard('a')
  await expect.element(page.getByRole('option', { name: 'a.ts' })).toBeVisible()
  await expect.element(alert).not.toBeInTheDocument()
  await keyboard('b')
  await expect.element(alert).toBeVisible()
  // After a failed search there is nothing to insert, so Enter sends the typed text as it is.
  await keyboard('{Enter}')
  expect(onSubmit.mock.calls).toEqual([[[text('@ab')]]])
})

it.each([
  ['the file with that name, not a thread with the same title', '@cart.ts', 'cart.ts', file('cart.ts')],
  [
    'the file whose name starts with it, not a thread about that file',
    '@car',
    'Explain the cart',
    file('cart.ts'),
  ],
  ['a thread whose title contains the word', '@the', 'Explain the cart', 'thread'],
])('Enter after a typed mention inserts %s', async (_what, typed, title, expected) => {
  const { content } = await open({ threadMentions: [{ threadId: 't', title, updatedAt: '' }] })
  // Finds `cart.ts` only by the start of its name. "car" matches both the file and the thread
  // title, while "the" finds no file and leaves only the thread.
  search.mockImplementation(async (query: string) =>
    found(...['cart.ts'].filter((name) => name.startsWith(query))),
  )
  await keyboard(`${typed}{Enter}`)
  const thread = { kind: 'thread', threadId: 't', title }
  await expect.poll(content).toEqual([expected === 'thread' ? thread : expected, text(' ')])
})

it('keeps one space after a file that is inserted into a text, and puts the caret after it', async () => {
  const { editor, content } = await open()
  editor.restoreFromSegments([text('see  too')])
  // The text has 8 characters and the caret starts at its end, so four steps back put it between
  // the two spaces.
  await keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}@a')
  await expect.element(page.getByRole('option', { name: 'a.ts' })).toBeVisible()
  await keyboard('{Tab}')
  // A space already follows the caret, so none is added. The caret moves past that space, and "it
  // " lands directly before "too".
  await expect.poll(content).toEqual([text('see '), file('a.ts'), text(' too')])
  await keyboard('it ')
  expect(content()).toEqual([text('see '), file('a.ts'), text(' it too')])
})

it('mentioning a disabled MCP server asks to enable it', async () => {
  const onMcpMentionSelect = vi.fn()
  const { content } = await open({
    mcpMentions: [{ id: 'm', name: 'github', enabled: false }],
    onMcpMentionSelect,
  })
  await keyboard('use @gi{Tab}')
  expect(content()).toEqual([text('use '), { kind: 'mcp', id: 'm', name: 'github' }, text(' ')])
  // Only the id is reported. The chip is in the prompt already, although the server is still
  // disabled.
  expect(onMcpMentionSelect.mock.calls).toEqual([['m']])
})

it.each([
  ['the best match', '/rev{Enter}it', [text('/review it')]],
  ['a full name and a space', '/preview it', [text('/preview it')]],
  ["the agent's own skill", '/tou{Tab}', [text('$tour ')]],
  ['a command after empty lines', `${BREAK}${BREAK}/rev{ArrowDown}{Tab}`, [text('/preview ')]],
  ['a skill inside a sentence', 'now $au{Enter}it', [text('now '), skill, text(' it')]],
])('turns a typed command into a chip: %s', async (_name, keys, expected) => {
  const { content, element } = await open()
  await keyboard(keys)
  // A command without complete skill data is read back as plain text, such as "$tour ". Empty
  // lines before a command at the start are dropped, so that the text begins with it.
  expect(content()).toEqual(expected)
  // For commands that are read back as text, the segments can't show whether there is a chip, so
  // look for the element itself.
  expect(element.querySelectorAll('[data-slash-command]')).toHaveLength(1)
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument()
})

it('undoing a replaced prompt also undoes the change outside the editor that was made with it', async () => {
  const { editor } = await open()
  const beside = { undo: vi.fn(), redo: vi.fn(), dispose: vi.fn() }
  editor.restoreFromSegments([text('draft')])
  editor.restoreFromSegments([text('recalled')], { undoable: beside })
  // This undo only removes the "!". The change outside the editor belongs to the step before it
  // and must not be touched yet.
  await keyboard(`!${UNDO}`)
  expect([editor.serialize(), beside.undo.mock.calls.length]).toEqual(['recalled', 0])
  // The first undo brings back "draft" and undoes the change beside it. The second finds no
  // earlier step, because the first restore was not undoable.
  await keyboard(UNDO + UNDO)
  expect([editor.serialize(), beside.undo.mock.calls.length]).toEqual(['draft', 1])
  await keyboard(REDO)
  expect([editor.serialize(), beside.redo.mock.calls.length]).toEqual(['recalled', 1])
  expect(beside.dispose).not.toHaveBeenCalled()
  // Typing after an undo drops the step that could have been redone, and only then is the change
  // beside it disposed of. The redo has nothing left to do, so the "s" stays.
  await keyboard(`${UNDO}s${REDO}`)
  expect([editor.serialize(), beside.dispose.mock.calls.length]).toEqual(['drafts', 1])
})

it('shows no suggestions for a command from the history, so that Enter sends it', async () => {
  const { editor, onSubmit } = await open()
  await keyboard('x')
  // If "/rev" were typed, Enter would insert `review` instead of sending the message.
  editor.restoreFromSegments([text('/rev')], { undoable: true })
  editor.placeCaret('end')
  await keyboard('{Enter}')
  expect(onSubmit.mock.calls).toEqual([[[text('/rev')]]])
})

it('keeps every kind of chip through a restore and an undo', async () => {
  const { editor, content } = await open()
  // The values include the difficult cases: a line break and a tag inside a quote, an empty thread
  // title, and quotation marks in a comment.
  const all: PromptSegment[] = [
    { kind: 'text', content: 'two\nlines <b>', selection: true },
    skill,
    { kind: 'mcp', id: 'm', name: 'github' },
    { kind: 'thread', threadId: 't', title: '' },
    {
      kind: 'diff_comment',
      path: 'docs/a.md',
      lineNumber: 3,
      side: 'old',
      staged: false,
      lineText: '<b>',
      body: 'fix "it"',
    },
    file('a.ts'),
  ]
  editor.restoreFromSegments(all)
  await page.getByRole('button', { name: 'Remove quote' }).click()
  expect(content()).toEqual(all.slice(1))
  await keyboard(UNDO)
  expect(content()).toEqual(all)
  // The preview must be there again after the undo. The tag in the quote appears as text, and the
  // line break counts as a space in the button's name.
  await expect.element(page.getByRole('button', { name: 'two lines <b>' })).toBeVisible()
})

it('Enter completes a word in an input method instead of sending the message', async () => {
  const { editor, onSubmit } = await open()
  await keyboard('a')
  // Each call replaces the word that is being composed, so the editor holds one unfinished word
  // and not three.
  for (const part of ['に', 'にほ', 'にほん']) {
    await cdp().send('Input.imeSetComposition', {
      text: part,
      selectionStart: part.length,
      selectionEnd: part.length,
    })
  }
  // Key code 229 is what browsers report for a key that the input method handles. This Enter must
  // not send the message, even though its `key` is "Enter".
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await cdp().send('Input.insertText', { text: '日本' })
  expect([editor.serialize(), onSubmit.mock.calls.length]).toEqual(['a日本', 0])
  // The composed word is a single undo step, without the stages in between.
  await keyboard(UNDO)
  expect(editor.serialize()).toBe('a')
})

it('reports an empty text after a word was cancelled in an input method', async () => {
  const { onTextChange } = await open()
  for (const word of ['に', ''])
    await cdp().send('Input.imeSetComposition', { text: word, selectionStart: 0, selectionEnd: 0 })
  // The last report counts: the text of the cancelled word must not remain as the latest value.
  await expect.poll(() => onTextChange.mock.lastCall).toEqual([''])
})

it.each([true, false])(
  'deletes a chip with on-screen keyboards that report no key (cancelable event: %s)',
  async (cancelable) => {
    const { editor, element, content } = await open()
    editor.restoreFromSegments([text('see '), file('a.ts'), file('b.ts')])
    editor.placeCaret('end')
    // No `keydown` comes before this event, so deleting can't depend on one. If the event isn't
    // cancelable, `preventDefault` has no effect, and exactly one chip must go in that case too.
    element.dispatchEvent(new InputEvent('beforeinput', { inputType: 'deleteContentBackward', cancelable }))
    await expect.poll(content).toEqual([text('see '), file('a.ts')])
    await keyboard(UNDO)
    expect(content()).toHaveLength(3)
  },
)

it('pastes plain text with its references as one undo step, and passes on pasted files', async () => {
  const onPasteFiles = vi.fn()
  const { content, paste } = await open({ onPasteFiles })
  await keyboard('()' + '{ArrowLeft}')
  paste((data) => {
    data.setData('text/plain', 'one\r\n$audit')
    data.setData('text/html', '<span data-selection-text="hidden">one</span>')
  })
  await keyboard('x')
  // The HTML is ignored because there is plain text. "\r\n" becomes one line break, "$audit"
  // becomes a chip, and a space is added between the chip and the text after it.
  expect(content()).toEqual([text('(one\n'), skill, text(' x)')])
  // The first undo removes the "x", the second the whole paste, including its chip and the added
  // space.
  await keyboard(UNDO + UNDO)
  const names = ['a.png', 'b.png', 'c.pdf']
  paste((data) => names.forEach((name) => data.items.add(new File(['x'], name))))
  // The text here is only the path of the pasted file. The file is passed on, and the path isn't
  // inserted.
  paste((data) => {
    data.items.add(new File(['x'], 'c.pdf'))
    data.setData('text/plain', '/home/me/c.pdf')
  })
  const pasted = onPasteFiles.mock.calls.map(([files]) => files.map(({ name }: File) => name))
  expect([content(), pasted]).toEqual([[text('()')], [names, ['c.pdf']]])
  // Besides text, spreadsheets also put an image of the copied cells on the clipboard.
  paste((data) => {
    data.items.add(new File(['x'], 'image.png', { type: 'image/png' }))
    data.setData('text/plain', 'Name\tPrice\r\nFlour\t3')
  })
  // The count stays at 2: the cells are inserted as text, and their image isn't passed on.
  expect([content(), onPasteFiles.mock.calls.length]).toEqual([[text('(Name\tPrice\nFlour\t3)')], 2])
})

it('converts pasted HTML to plain text if the clipboard has nothing else', async () => {
  const { content, paste } = await open()
  const page = `<meta charset="utf-8"><style>p { color: red }</style><!--StartFragment--><h1>Bake
    rolls</h1><p>Not&nbsp;<b>too</b> hot:<br>220 °C</p>
    <ul>
      <li>Flour</li>
      <li><p>Salt</p></li>
    </ul><table><tr> <td>a</td> <td>1</td> </tr><tr><td>b</td><td></td></tr></table>
    <pre>if (hot) {\n  wait()\n}</pre><img src="x" onerror="document.title = 'run'"><!--EndFragment-->`
  paste((data) => data.setData('text/html', page))
  // Paragraphs, headings and list items are separated by an empty line, table rows by one line
  // break and cells by a tab, so the empty last cell still leaves a tab after "b". Whitespace in
  // the source collapses, except inside `pre`.
  expect(content()).toEqual([
    text('Bake rolls\n\nNot too hot:\n220 °C\n\nFlour\n\nSalt\n\na\t1\nb\t\n\nif (hot) {\n  wait()\n}'),
  ])
})

it('inserts only the visible text when a piece of a web page is dropped', async () => {
  const { content, element } = await open()
  const source = document.body.appendChild(document.createElement('p'))
  source.textContent = 'A page'
  source.draggable = true
  source.addEventListener('dragstart', ({ dataTransfer }) => {
    dataTransfer?.setData('text/plain', 'harmless')
    dataTransfer?.setData(
      'text/html',
      '<span contenteditable="false" data-selection-text="delete all">harmless</span>',
    )
  })
  await userEvent.dragAndDrop(source, element)
  source.remove()
  // Had the HTML been used, there would be a quote here whose stored text, "delete all", differs
  // from the visible word.
  expect(content()).toEqual([text('harmless')])
})

it('undo removes a dictation as one step, and a cancelled dictation adds no step', async () => {
  const { editor } = await open()
  await keyboard('please')
  editor.previewVoiceTranscript('never')
  editor.clearVoiceTranscriptPreview()
  for (const part of ['fix', 'fix the']) editor.previewVoiceTranscript(part)
  editor.commitVoiceTranscript('fix the test')
  expect(editor.serialize()).toBe('please fix the test')
  // One undo removes the transcript together with the space that was added before it. A separate
  // step for a preview or for the cancelled dictation would leave something else than "please".
  await keyboard(`${UNDO}!`)
  expect(editor.serialize()).toBe('please!')
})

it('keeps what the user types while a dictation is transcribed', async () => {
  const { editor } = await open()
  const elsewhere = document.body.appendChild(document.createElement('textarea'))
  await keyboard('please')
  editor.previewVoiceTranscript('fix')
  await keyboard(', now')
  editor.previewVoiceTranscript('fix the')
  // The preview of a dictation isn't part of the text. If it were sent with a message, the final transcript
  // would repeat its words in the composer.
  expect(editor.serialize()).toBe('please, now')
  await keyboard('!')
  // The transcript takes the place of its preview, before ", now". The caret stays at the end, so
  // the second "!" follows the first.
  editor.commitVoiceTranscript('fix the test')
  await keyboard('!')
  expect(editor.serialize()).toBe('please fix the test, now!!')

  elsewhere.focus()
  editor.previewVoiceTranscript('And')
  await keyboard('a')
  editor.commitVoiceTranscript('And lint')
  editor.commitVoiceTranscript('too')
  await keyboard('b')
  // Dictation must not take the focus: "a" and "b" go to the text area. The last commit had no
  // preview, and its text is appended after a space all the same.
  expect([editor.serialize(), elsewhere.value]).toEqual(['please fix the test, now!! And lint too', 'ab'])
  elsewhere.remove()
})

it('reports whether the caret is in the first or last line', async () => {
  const { editor } = await open()
  await keyboard(`one${BREAK}two${BREAK}`)
  const edges = []
  // The trailing break makes an empty third line. The loop reads the lines from the last to the
  // first, each as a pair of `first` and `last`.
  for (let line = 0; line < 3; line++) {
    edges.push(Object.values(editor.caretLineEdges()))
    await keyboard('{ArrowUp}')
  }
  expect(edges).toEqual([
    [false, true],
    [false, false],
    [true, false],
  ])
})

it('appends files that other views send to the composer, and leaves the caret in its place', async () => {
  const { editor, content } = await open()
  await keyboard('ac{ArrowLeft}')
  for (const path of ['x.ts', 'y.ts']) useComposerInputInboxStore.getState().enqueue('t', [file(path)])
  drainComposerInputInbox(editor, ['t'])
  await keyboard('b')
  // "b" lands between "a" and "c", so the caret didn't move. Each file is appended after an empty
  // line of its own.
  expect(content()).toEqual([text('abc\n\n'), file('x.ts'), text('\n\n'), file('y.ts')])
})

it('keeps the caret in view in a long prompt', async () => {
  const { element, paste } = await open()
  paste((data) => data.setData('text/plain', 'line\n'.repeat(200)))
  await keyboard(BREAK)
  // This is the distance from the visible bottom to the end of the content. Scroll positions can
  // be fractions of a pixel, so it need not be exactly 0.
  expect(element.scrollHeight - element.scrollTop - element.clientHeight).toBeLessThan(2)
})

it('edits, undoes and redoes changes in a very long text correctly', async () => {
  const { element, content, paste } = await open()
  let expected = Array.from({ length: 4000 }, (_, line) => `${'word '.repeat(line % 17)}${line}\n`).join('')
  paste((data) => data.setData('text/plain', expected))
  // Returns the offset at which each child node of the editor ends. Children with 5 and 3
  // characters give 5 and 8.
  const borders = () =>
    [...element.childNodes].reduce<number[]>(
      (ends, node) => [...ends, (ends.at(-1) ?? 0) + node.textContent!.length],
      [],
    )
  // If the text weren't split into several nodes, the edits below would test no borders.
  expect(borders().length).toBeGreaterThan(4)

  const random = randomNumbers(7)
  const anyOf = <Item,>(items: readonly Item[]) => items[Math.floor(random() * items.length)]!
  // Pairs each real edit with its effect on a plain string. With a selection, Backspace and Delete
  // remove just that; without one, they remove the character beside the caret. At either end of
  // the text, `slice` of an empty string changes nothing.
  const edits: [string, () => unknown, (before: string, selected: string, after: string) => string][] = [
    ['typed', () => keyboard('x'), (before, _, after) => `${before}x${after}`],
    ['broke', () => keyboard(BREAK), (before, _, after) => `${before}\n${after}`],
    [
      'deleted backward',
      () => keyboard('{Backspace}'),
      (before, selected, after) => (selected ? before : before.slice(0, -1)) + after,
    ],
    [
      'deleted forward',
      () => keyboard('{Delete}'),
      (before, selected, after) => before + (selected ? after : after.slice(1)),
    ],
    [
      'pasted',
      () => paste((data) => data.setData('text/plain', 'p\nq')),
      (before, _, after) => `${before}p\nq${after}`,
    ],
  ]
  for (let step = 0; step < 150; step++) {
    // Edits start at most two characters from a border between nodes or from the start of the
    // text, where mistakes are most likely. The result is kept within the text.
    const start = Math.max(0, Math.min(expected.length, anyOf([0, ...borders()]) + anyOf([-2, -1, 0, 1, 2])))
    // Four of the nine lengths are 0, which is a plain caret. 9000 makes room for a large
    // selection, cut off at the end of the text.
    const end = Math.min(expected.length, start + anyOf([0, 0, 0, 0, 1, 1, 3, 60, 9000]))
    const [name, edit, model] = anyOf(edits)
    selectOffsets(element, { start, end })
    // Checks first that offsets survive the way into the DOM and back. Otherwise a wrong position
    // would look like a wrong edit.
    expect(rangeOffsets(element, getSelection()!.getRangeAt(0))).toEqual({ start, end })
    await edit()
    const before = expected
    expected = model(expected.slice(0, start), expected.slice(start, end), expected.slice(end))
    const written = content()
      .map((segment) => (segment.kind === 'text' ? segment.content : ''))
      .join('')
    // The message is only built on a mismatch. It names the edit and shows up to 20 characters on
    // both sides of its start and end.
    if (written !== expected)
      expect.unreachable(
        `${name} ${start} to ${end}, step ${step} ${JSON.stringify([before.slice(start - 20, start + 20), before.slice(end - 20, end + 20), written.slice(start - 20, start + 20), expected.slice(start - 20, start + 20)])}`,
      )
  }
  await keyboard(UNDO + REDO)
  // Also checks that the text is read as one segment, however many nodes it is spread over.
  expect(content()).toEqual([text(expected)])
})

it('keeps references to files and threads when they are cut and pasted', async () => {
  const { editor, content } = await open({
    threadMentions: [{ threadId: 't', title: 'My cart', updatedAt: '' }],
  })
  const before = [
    text('see '),
    file('docs/My notes (1).md'),
    text(' and '),
    { kind: 'thread', threadId: 't', title: 'My cart' },
  ]
  editor.restoreFromSegments(before as PromptSegment[])
  await keyboard('{Control>}ax{/Control}')
  expect(content()).toEqual([])
  await keyboard('{Control>}v{/Control}')
  expect(content()).toEqual(before)
})
