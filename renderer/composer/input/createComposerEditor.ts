import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { segmentPromptText, segmentsToPromptText } from '../../runtime/values/segments.ts'
import { isTextField } from '../../shell/phone/useKeyboardOffset.ts'
import type { ComposerInputHandle } from '../types.ts'
import {
  caretLineEdges,
  editorRange,
  findTriggerAtCaret,
  rangeAtEdge,
  revealCaret,
  selectRange,
  textAround,
  type TriggerMatch,
} from './caret.ts'
import { createSlashChip } from './chips.ts'
import { createComposerUndoHistory } from './createComposerUndoHistory.ts'
import { parseComposerDom, restoreComposerDom, VOICE_PREVIEW_SELECTOR } from './dom.ts'
import { deleteAcrossSheets } from './sheets.ts'
import { normalizeComposerDom } from './normalizeComposerDom.ts'

export type ComposerEditorListeners = {
  onTextChange: (text: string) => void
  onMentionChange: (mention: TriggerMatch | undefined) => void
  onSlashQueryChange: (query: string | undefined) => void
}

export type ComposerEditor = ReturnType<typeof createComposerEditor>

/** Everything that changes the editor's content. React draws the element and never touches what is in it. */
export function createComposerEditor(root: HTMLElement, listeners: ComposerEditorListeners) {
  const history = createComposerUndoHistory(root, () => {
    revealCaret(root)
    announce()
  })
  let slashQuery: string | undefined

  function reportSlashQuery(query: string | undefined): void {
    if (query === slashQuery) return
    slashQuery = query
    listeners.onSlashQueryChange(query)
  }

  function syncTriggers(): void {
    const mention = findTriggerAtCaret(root, '@')
    listeners.onMentionChange(mention)
    const skill = findTriggerAtCaret(root, '$')
    reportSlashQuery(skill ? `$${skill.query}` : findTriggerAtCaret(root, '/')?.query)
  }

  /** Hosts may edit again when told, so this comes after the history has its step. */
  function announce(): void {
    syncTriggers()
    reportText()
  }

  const reportText = () => listeners.onTextChange(parseComposerDom(root).map(segmentPromptText).join(''))

  function closeTriggers(): void {
    listeners.onMentionChange(undefined)
    reportSlashQuery(undefined)
  }

  const tidily = (change: () => void) => () => {
    change()
    normalizeComposerDom(root)
    revealCaret(root)
  }

  /** One step of the history. */
  function edit(change: () => void): void {
    history.edit(tidily(change))
    announce()
  }

  const focus = () => root.focus({ preventScroll: true })

  /** Asked before the editor is focused, since that alone would put the caret at the start. */
  function insertionPoint(atEnd = false): { range: Range; gap: string } {
    const range = (atEnd ? undefined : editorRange(root)?.cloneRange()) ?? rangeAtEdge(root, 'end')
    return { range, gap: /\S/.test(textAround(root, range).before.slice(-1)) ? ' ' : '' }
  }

  function insertAt(range: Range, takesFocus: boolean, ...content: (Node | string)[]): void {
    if (takesFocus) {
      focus()
      return replaceRange(range, ...content)
    }
    const fragment = new DocumentFragment()
    fragment.append(...content)
    range.deleteContents()
    range.insertNode(fragment)
  }

  function insertTextAtCaret(text: string, takesFocus = true): void {
    const { range, gap } = insertionPoint()
    insertAt(range, takesFocus, gap + text)
  }

  /** What was said is written down late. By then the user may type elsewhere, and would send the rest of it from here. */
  function isFocusFree(): boolean {
    const focused = document.activeElement
    return focused === null || focused === root || !(isTextField(focused) || isFrame(focused))
  }

  function placeCaret(edge: 'start' | 'end'): void {
    focus()
    selectRange(rangeAtEdge(root, edge))
    revealCaret(root)
  }

  /** In an editor that has the focus, the caret comes after it. */
  function showContent(segments: readonly PromptSegment[]): void {
    root.replaceChildren(segmentsFragment(segments))
    if (document.activeElement === root) selectRange(rangeAtEdge(root, 'end'))
  }

  const voicePreview = () => root.querySelector<HTMLElement>(VOICE_PREVIEW_SELECTOR)

  function clearVoiceTranscriptPreview(): void {
    voicePreview()?.remove()
    normalizeComposerDom(root)
    announce()
  }

  const handle: ComposerInputHandle = {
    serializeSegments: () => parseComposerDom(root),
    serialize: () => segmentsToPromptText(parseComposerDom(root)),
    caretLineEdges: () => caretLineEdges(root),
    placeCaret,
    focus: () => (editorRange(root) ? focus() : placeCaret('end')),

    restoreFromSegments(segments, { undoable } = {}) {
      const replace = () => showContent(segments)
      if (undoable) history.edit(tidily(replace), undoable === true ? undefined : undoable)
      else {
        tidily(replace)()
        history.reset()
      }
      // A recalled prompt may end in a query; its list would take the arrow keys from the user who is recalling.
      closeTriggers()
      reportText()
    },

    clear() {
      showContent([])
      history.reset()
      closeTriggers()
    },

    insertText(text) {
      if (text.trim()) edit(() => insertTextAtCaret(text.trim()))
    },

    insertSegments(segments, { atEnd, focus: takesFocus = true } = {}) {
      const [first] = segments
      if (!first) return
      edit(() => {
        const { range, gap } = insertionPoint(atEnd)
        const hasOwnGap = first.kind === 'text' && !first.selection && /^\s/.test(first.content)
        const fragment = segmentsFragment(segments)
        if (!hasOwnGap) fragment.prepend(gap)
        insertAt(range, takesFocus, fragment)
      })
    },

    previewVoiceTranscript(transcript) {
      const text = transcript.trim()
      if (!text) return clearVoiceTranscriptPreview()
      let preview = voicePreview()
      if (!preview) {
        const { range, gap } = insertionPoint()
        const takesFocus = isFocusFree()
        if (takesFocus) {
          focus()
          selectRange(range)
        }
        history.beginEdit()
        preview = document.createElement('span')
        Object.assign(preview.dataset, { voiceTranscriptPreview: 'true', voicePrefix: gap })
        // What the user types meanwhile stands beside it, or the next words would take its place.
        preview.contentEditable = 'false'
        insertAt(range, takesFocus, preview)
        normalizeComposerDom(root)
      }
      preview.textContent = `${preview.dataset.voicePrefix}${text}`
      revealCaret(root)
      announce()
    },

    commitVoiceTranscript(transcript) {
      const text = transcript.trim()
      if (!text) return clearVoiceTranscriptPreview()
      history.finishEdit(
        tidily(() => {
          const preview = voicePreview()
          if (!preview) return insertTextAtCaret(text, isFocusFree())
          // In this order the caret stays where it is, be it right behind the preview or where the user has gone.
          preview.before(`${preview.dataset.voicePrefix}${text}`)
          preview.remove()
        }),
      )
      announce()
    },

    clearVoiceTranscriptPreview,

    insertSlashCommand(command) {
      const skill = findTriggerAtCaret(root, '$')
      const range = (skill ?? findTriggerAtCaret(root, '/'))?.range
      if (!range) return
      // Only empty lines can stand before a command, and agents want it first.
      if (!skill) range.setStart(root, 0)
      edit(() => replaceRange(withBlankBehind(range), createSlashChip(command), ' '))
    },
  }

  return { root, handle, history, edit, announce, syncTriggers }
}

/** Leaves the caret after the new content, inside text where there is some: triggers are found only there. */
export function replaceRange(range: Range, ...content: (Node | string)[]): void {
  const fragment = new DocumentFragment()
  const end = new Text()
  fragment.append(...content, end)
  deleteAcrossSheets(range, () => {
    range.deleteContents()
    range.insertNode(fragment)
  })
  const last = end.previousSibling instanceof Text ? end.previousSibling : end
  getSelection()?.collapse(last, last.length)
}

/** What takes a word's place brings a blank along, and in the middle of a text there is one already. */
export function withBlankBehind(word: Range): Range {
  const range = word.cloneRange()
  const { endContainer, endOffset } = range
  if (endContainer instanceof Text && /[ \u00a0]/.test(endContainer.data.charAt(endOffset)))
    range.setEnd(endContainer, endOffset + 1)
  return range
}

const isFrame = (element: Element) => element.matches('iframe, webview')

function segmentsFragment(segments: readonly PromptSegment[]): DocumentFragment {
  const fragment = new DocumentFragment()
  restoreComposerDom(fragment, segments)
  return fragment
}
