/*
 * Puts many texts into one real editor, each in a randomly chosen way, and checks that each
 * arrives as a single, unchanged prompt. Every text goes through the editor's segments and
 * `prepareSlashSegments`, as a prompt does before it is sent. The results are collected first and
 * handed over in one call, then compared by position.
 */
import { createRef } from 'react'
import { expect, it, vi } from 'vitest'
import { commands, page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { randomNumbers } from '../../../e2e/harness/randomNumbers.ts'
import { segmentsToPromptText } from '../../runtime/values/segments.ts'
import { ComposerDraftStore } from '../../state/drafts/composerDraftStore.ts'
import type { ComposerInputHandle } from '../types.ts'
import { ComposerInput } from './ComposerInput.tsx'
import { prepareSlashSegments } from './slash/prepareSlashSegments.ts'

const TEXTS = 2000
/** The maximum length of typed text, because typing is slow. */
const LONGEST_TYPED = 300

// Keeps the real bridge except for `callHost`, which answers each call with an empty list of
// entries.
vi.mock('../../runtime/bridge.ts', async (load) => ({
  ...(await load<object>()),
  callHost: async () => ({ entries: [] }),
}))

const skill = (name: string): SlashCommandEntry => ({
  id: name,
  label: name,
  section: 'skills',
  skillName: name,
  skillInvocation: `$${name}`,
  skillProvider: 'Us',
  skillScope: 'project',
})
const slashCommands = [{ id: 'review', label: 'review' }, skill('test'), skill('build')]
const mentions = {
  mcpMentions: ['github', 'types'].map((name) => ({ id: name, name, enabled: true })),
  threadMentions: ['Param order', 'README'].map((title) => ({ threadId: title, title, updatedAt: '' })),
}

it('sends a prompt exactly as written, whether it was typed, pasted or restored', async () => {
  const { seed, texts: found } = await commands.realTexts(TEXTS)
  // The expected text has only "\n" as line break: "a\r\nb" becomes "a\nb" before it is entered
  // and compared.
  const texts = found.map((text) => text.replace(/\r\n?/g, '\n'))
  const handle = createRef<ComposerInputHandle>()
  await render(
    <ComposerInput
      ref={handle}
      autoFocus
      slashCommands={slashCommands}
      {...mentions}
      onTextChange={() => undefined}
      onSubmit={() => undefined}
    />,
  )
  const editor = handle.current!
  const element = page.getByRole('textbox').element() as HTMLElement
  // All clipboard events share this object, so what a cut writes into it is there for the next
  // paste.
  const clipboard = new DataTransfer()
  const dispatch = (type: string, clipboardData = clipboard) =>
    element.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  function paste(text: string) {
    clipboard.setData('text/plain', text)
    dispatch('paste')
  }

  const ways: Record<string, (text: string) => void> = {
    pasted: paste,
    typed(text) {
      // The group in the pattern keeps the line breaks as parts: "a\nb" gives "a", "\n" and "b".
      // Two breaks in a row leave an empty part between them, which is skipped below.
      for (const part of text.split(/(\n)/)) {
        const lineBreak = new InputEvent('beforeinput', { inputType: 'insertLineBreak', cancelable: true })
        if (part === '\n') element.dispatchEvent(lineBreak)
        // oxlint-disable-next-line typescript/no-deprecated -- edits like a key press
        else if (part !== '') document.execCommand('insertText', false, part)
      }
    },
    'cut and pasted'(text) {
      paste(text)
      getSelection()?.selectAllChildren(element)
      dispatch('cut')
      dispatch('paste')
    },
    'kept as a draft'(text) {
      paste(text)
      // Each call makes a new store on the same storage. The draft is therefore loaded by another
      // instance than the one that saved it, which has to flush first.
      const open = () =>
        new ComposerDraftStore({
          storage: localStorage,
          database: () => null,
          newId: () => 'id',
          onSaveFailure: () => expect.unreachable('The draft was not stored'),
        })
      const store = open()
      store.save('thread', 't', { segments: editor.serializeSegments(), attachments: [] })
      store.flush()
      editor.restoreFromSegments(open().load('thread').t?.segments ?? [])
    },
  }

  const random = randomNumbers(seed)
  const others = Object.keys(ways).filter((way) => way !== 'typed')
  const written = texts.map((text) => {
    // Typing is possible for up to 299 characters. Such a text has four ways, so a draw of 0.6
    // gives index 2, "cut and pasted".
    const fitting = text.length < LONGEST_TYPED ? ['typed', ...others] : others
    const way = fitting[Math.floor(random() * fitting.length)] ?? 'pasted'
    // The editor is shared by all texts, so the previous one has to go first.
    editor.clear()
    ways[way]?.(text)
    const segments: PromptSegment[] = prepareSlashSegments(editor.serializeSegments(), slashCommands, {})
    return { way, text, input: { prompt: segmentsToPromptText(segments), segments } }
  })
  const arrived = await commands.promptTexts(JSON.stringify(written.map(({ input }) => input)))
  const changes = written.flatMap(({ way, text }, index) => {
    // One text can arrive as several prompts or as none. Only exactly one equal prompt passes, and
    // a missing one is compared as an empty text.
    const [first = '', ...more] = arrived[index] ?? []
    if (first === text && more.length === 0) return []
    const at =
      Array.from(text, (_, place) => place).find((place) => first[place] !== text[place]) ?? text.length
    // Shows up to 20 characters on either side of the difference. Without the lower limit of 0, a
    // negative start would count from the end of the text.
    const near = (whole: string) => whole.slice(Math.max(0, at - 20), at + 20)
    return { way, written: near(text), arrived: [near(first), ...more.map(near)] }
  })
  // The seed in the message lets a failed run be traced to its texts and its choice of ways.
  expect(changes, `QUORVANE_SEED=${seed}`).toEqual([])
})
