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

/**
 * Makes all changes to the editor's content that don't come from the browser's own editing. React only
 * renders the element itself, and the content of some chips.
 */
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

  /**
   * Reports the new content. Call it after the undo history has stored the edit, because listeners may edit
   * again.
   */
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

  /** Makes a change as one step of the undo history. */
  function edit(change: () => void): void {
    history.edit(tidily(change))
    announce()
  }

  const focus = () => root.focus({ preventScroll: true })

  /**
   * Returns where to insert text: at the caret, or else at the end. Call this before focusing the editor,
   * which would move the caret to the start.
   */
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

  /**
   * Whether the editor may take the focus. A transcript arrives late, and the user may be typing somewhere
   * else by then.
   */
  function isFocusFree(): boolean {
    const focused = document.activeElement
    return focused === null || focused === root || !(isTextField(focused) || isFrame(focused))
  }

  function placeCaret(edge: 'start' | 'end'): void {
    focus()
    selectRange(rangeAtEdge(root, edge))
    revealCaret(root)
  }

  /** Replaces the content. If the editor has the focus, moves the caret to the end. */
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
      // A restored prompt may end in "@" and part of a name. Close the suggestions for it, because they would
      // handle the arrow keys with which the user browses earlier prompts.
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
        // Don't let the user type into the preview of a dictation, because the next update replaces its whole
        // text.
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
          // Insert the text before removing the preview. In this order, the browser keeps the caret in place.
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
      // Agents expect the command at the very start, so also remove the empty lines before it.
      if (!skill) range.setStart(root, 0)
      edit(() => replaceRange(withTrailingSpace(range), createSlashChip(command), ' '))
    },
  }

  return { root, handle, history, edit, announce, syncTriggers }
}

/**
 * Replaces the range and puts the caret after the new content. Keeps it inside a text node if possible,
 * because "@" and "/" are only recognized there.
 */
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

/** Extends the range by a following space, because the content that replaces the word ends with one. */
export function withTrailingSpace(word: Range): Range {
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
