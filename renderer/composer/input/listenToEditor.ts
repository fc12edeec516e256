import { pastedFiles } from '../../frame/util/pastedFiles.ts'
import { editorRange, leaveChips, selectRange } from './caret.ts'
import { CHIP_SELECTOR, isChip } from './chips.ts'
import { type ComposerEditor, replaceRange } from './createComposerEditor.ts'
import { historyDirectionOf } from './createComposerUndoHistory.ts'
import { foreignText } from './foreignText.ts'
import { drawSheetsAround, spansSheets } from './sheets.ts'
import { normalizeComposerDom } from './normalizeComposerDom.ts'
import { copyWithChips } from './chipClipboard.ts'

export type EditorIntake = {
  /** Replaces the selection with text from outside of the editor. */
  insertForeignText: (text: string) => void
  /** Returns false if the composer doesn't accept files. */
  takeFiles: (files: readonly File[]) => boolean
}

/**
 * Handles the browser's own edits. Uses native events, because React's `onBeforeInput` isn't the browser's
 * event.
 */
export function listenToEditor(editor: ComposerEditor, intake: EditorIntake, signal: AbortSignal): void {
  const { root, history } = editor
  const on = <Type extends keyof HTMLElementEventMap>(
    type: Type,
    listener: (event: HTMLElementEventMap[Type]) => void,
  ) => root.addEventListener(type, listener, { signal })
  let isOwnDrag = false

  on('beforeinput', (event) => {
    const { inputType } = event
    const direction = historyDirectionOf(inputType)
    const range = editorRange(root)
    // Delete chips here, too, and not only on key press: on-screen keyboards don't report keys, and browsers
    // on Android don't delete elements that can't be edited.
    const chip = /^delete.*Backward$/.test(inputType) ? chipBeforeCaret(root) : undefined
    if (direction) {
      event.preventDefault()
      history.apply(direction)
    } else if (inputType.startsWith('format')) {
      event.preventDefault()
    } else if (inputType === 'insertFromDrop' && !isOwnDrag) {
      // Insert only text. Dropped HTML could contain chips with hidden text, which the agent would follow.
      event.preventDefault()
      const [target] = event.getTargetRanges()
      if (target) selectRange(target)
      intake.insertForeignText(foreignText(event.dataTransfer))
    } else if (isLineBreak(inputType) && event.cancelable && range) {
      event.preventDefault()
      editor.edit(() => replaceRange(range, '\n'))
    } else if (chip) {
      event.preventDefault()
      // Remove the whole chip. During IME input, the browser's own edit can't be cancelled, so let it finish
      // first, and remove the chip if it is still there.
      if (event.cancelable) editor.edit(() => chip.remove())
      else setTimeout(() => chip.isConnected && editor.edit(() => chip.remove()))
    } else if (range && spansSheets(range) && /^(?:delete(?!ByDrag)|insertText$)/.test(inputType)) {
      event.preventDefault()
      editor.edit(() => replaceRange(range, event.data ?? ''))
    } else if (!event.isComposing) {
      history.beforeInput(inputType)
    }
  })

  on('keydown', () => {
    leaveChips(root)
    const caret = editorRange(root)
    if (caret) drawSheetsAround(root, caret)
  })

  on('input', (event) => {
    const { isComposing, inputType } = event as InputEvent
    // Don't change nodes during IME input or a drag, because the browser would lose its position.
    if (!isComposing && inputType !== 'deleteByDrag') normalizeComposerDom(root)
    if (!isComposing) history.commitInput(inputType)
    editor.announce()
  })

  on('compositionstart', history.compositionStart)
  on('compositionend', () => {
    normalizeComposerDom(root)
    history.compositionEnd()
    // If the user cancels IME input, the last reported content still has a line break that the browser had
    // added. It is removed by now, so report the content again.
    editor.announce()
  })

  on('dragstart', () => (isOwnDrag = true))
  on('dragend', () => (isOwnDrag = false))
  // Reset the flag here, too: if the drop has moved the dragged node itself, the browser fires no `dragend`
  // event.
  on('drop', () => setTimeout(() => (isOwnDrag = false)))

  on('paste', (event) => {
    event.preventDefault()
    leaveChips(root)
    const { clipboardData } = event
    const files = clipboardData ? pastedFiles(clipboardData) : []
    if (files.length === 0 || !intake.takeFiles(files)) intake.insertForeignText(foreignText(clipboardData))
  })

  /**
   * Copies text that becomes chips again when it is pasted. The browser would copy only the visible text of a
   * chip.
   */
  function copy(event: ClipboardEvent): Range | undefined {
    const range = editorRange(root)
    if (!range || range.collapsed || !event.clipboardData) return undefined
    event.preventDefault()
    event.clipboardData.setData('text/plain', copyWithChips(range))
    return range
  }
  on('copy', copy)
  on('cut', (event) => {
    const range = copy(event)
    if (range && root.isContentEditable) editor.edit(() => replaceRange(range))
  })

  function removePressedChip(event: MouseEvent): boolean {
    const chip = (event.target as Element).closest('[data-chip-remove]')?.closest(CHIP_SELECTOR)
    if (!chip || !root.isContentEditable || event.button !== 0) return false
    event.preventDefault()
    event.stopPropagation()
    editor.edit(() => chip.remove())
    return true
  }
  on('mousedown', removePressedChip)
  on('click', (event) => {
    if (removePressedChip(event)) return
    leaveChips(root)
    editor.syncTriggers()
  })
  on('keyup', ({ key }) => /^(?:ArrowLeft|ArrowRight|Home|End)$/.test(key) && editor.syncTriggers())
}

/** Returns the chip directly before the caret, if there is one. */
export function chipBeforeCaret(root: HTMLElement): HTMLElement | undefined {
  const caret = editorRange(root)
  if (!caret?.collapsed) return undefined
  const { startContainer: node, startOffset: offset } = caret
  const before =
    node instanceof Text ? (offset === 0 ? node.previousSibling : null) : node.childNodes[offset - 1]
  return isChip(before) ? before : undefined
}

const isLineBreak = (inputType: string) => inputType === 'insertParagraph' || inputType === 'insertLineBreak'
