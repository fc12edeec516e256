import { pastedFiles } from '../../frame/util/pastedFiles.ts'
import { editorRange, leaveChips, selectRange } from './caret.ts'
import { CHIP_SELECTOR, isChip } from './chips.ts'
import { type ComposerEditor, replaceRange } from './createComposerEditor.ts'
import { historyDirectionOf } from './createComposerUndoHistory.ts'
import { foreignText } from './foreignText.ts'
import { drawSheetsAround, spansSheets } from './sheets.ts'
import { normalizeComposerDom } from './normalizeComposerDom.ts'
import { copyFromEditor } from './pasteIntoEditor.ts'

export type EditorIntake = {
  /** Text from outside, to take the place of the selection. */
  insertForeignText: (text: string) => void
  /** False when the host takes no files. */
  takeFiles: (files: readonly File[]) => boolean
}

/** Follows the browser's own editing. React's events won't do: its `onBeforeInput` is not the browser's. */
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
    // On-screen keyboards tell no key, and Android's browsers delete nothing that can't be edited.
    const chip = /^delete.*Backward$/.test(inputType) ? chipBeforeCaret(root) : undefined
    if (direction) {
      event.preventDefault()
      history.apply(direction)
    } else if (inputType.startsWith('format')) {
      event.preventDefault()
    } else if (inputType === 'insertFromDrop' && !isOwnDrag) {
      // A piece of a web page could bring chips along, with text that nobody sees and the agent would obey.
      event.preventDefault()
      const [target] = event.getTargetRanges()
      if (target) selectRange(target)
      intake.insertForeignText(foreignText(event.dataTransfer))
    } else if (isLineBreak(inputType) && event.cancelable && range) {
      event.preventDefault()
      editor.edit(() => replaceRange(range, '\n'))
    } else if (chip) {
      event.preventDefault()
      // Amid a word the browser can't be stopped. What it does then leaves the chip where it is, or takes it along.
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
    // An input method loses its place when the nodes under it change, and so does a drag before its drop.
    if (!isComposing && inputType !== 'deleteByDrag') normalizeComposerDom(root)
    if (!isComposing) history.commitInput(inputType)
    editor.announce()
  })

  on('compositionstart', history.compositionStart)
  on('compositionend', () => {
    normalizeComposerDom(root)
    history.compositionEnd()
    // Of a word that was taken back, the last input told the BR that the browser had put in its place.
    editor.announce()
  })

  on('dragstart', () => (isOwnDrag = true))
  on('dragend', () => (isOwnDrag = false))
  // A node that its own drag has moved tells nobody of the drag's end.
  on('drop', () => setTimeout(() => (isOwnDrag = false)))

  on('paste', (event) => {
    event.preventDefault()
    leaveChips(root)
    const { clipboardData } = event
    const files = clipboardData ? pastedFiles(clipboardData) : []
    if (files.length === 0 || !intake.takeFiles(files)) intake.insertForeignText(foreignText(clipboardData))
  })

  /** As the text of which a paste makes chips again. The browser would copy what they show, and lose what they name. */
  function copy(event: ClipboardEvent): Range | undefined {
    const range = editorRange(root)
    if (!range || range.collapsed || !event.clipboardData) return undefined
    event.preventDefault()
    event.clipboardData.setData('text/plain', copyFromEditor(range))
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

/** What Backspace would meet, when that is a chip. */
export function chipBeforeCaret(root: HTMLElement): HTMLElement | undefined {
  const caret = editorRange(root)
  if (!caret?.collapsed) return undefined
  const { startContainer: node, startOffset: offset } = caret
  const before =
    node instanceof Text ? (offset === 0 ? node.previousSibling : null) : node.childNodes[offset - 1]
  return isChip(before) ? before : undefined
}

const isLineBreak = (inputType: string) => inputType === 'insertParagraph' || inputType === 'insertLineBreak'
