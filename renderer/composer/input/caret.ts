import { CHIP_SELECTOR, isChip } from './chips.ts'
import { isLineHolder, isVoicePreview, VOICE_PREVIEW_SELECTOR } from './dom.ts'
import { isSheet } from './sheets.ts'

/* Reads and sets the caret as an offset into the editor's text. Each chip counts as one character. */

/** Represents a chip in `editorText`. */
export const CHIP_CHARACTER = '\uFFFC'

export type SelectionOffsets = { start: number; end: number }

/** Returns the document's selection if it is entirely inside the editor. */
export function editorRange(root: HTMLElement): Range | undefined {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  return range && root.contains(range.commonAncestorContainer) ? range : undefined
}

/** Moves the caret out of a chip. A click can put it there, and typed text would be lost. */
export function leaveChips(root: HTMLElement): void {
  const range = editorRange(root)?.cloneRange()
  // If a button inside a chip has the focus, leave the selection alone.
  if (!range || document.activeElement !== root) return
  const first = pieceAround(range.startContainer)
  const last = pieceAround(range.endContainer)
  if (!first && !last) return
  if (range.collapsed && first) {
    const passed = new Range()
    passed.selectNodeContents(first)
    passed.setEnd(range.startContainer, range.startOffset)
    const isNearerToEnd = passed.toString().length * 2 > (first.textContent ?? '').length
    range.selectNode(first)
    range.collapse(!isNearerToEnd)
  } else {
    if (first) range.setStartBefore(first)
    if (last) range.setEndAfter(last)
  }
  selectRange(range)
}

/** Returns the chip or dictation preview that contains the node. */
const pieceAround = (node: Node) =>
  (node instanceof Element ? node : node.parentElement)?.closest(
    `${CHIP_SELECTOR}, ${VOICE_PREVIEW_SELECTOR}`,
  )

export function rangeAtEdge(root: HTMLElement, edge: 'start' | 'end'): Range {
  const range = new Range()
  const endsInHolder = root.lastChild !== null && isLineHolder(root.lastChild)
  range.setStart(root, edge === 'start' ? 0 : root.childNodes.length - Number(endsInHolder))
  return range
}

export function selectRange({ startContainer, startOffset, endContainer, endOffset }: AbstractRange): void {
  getSelection()?.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset)
}

/** Returns the text with one character for each caret position: a chip counts as one character. */
export function editorText(node: Node): string {
  if (node instanceof Text) return node.data
  if (isChip(node)) return CHIP_CHARACTER
  if (node instanceof HTMLBRElement) return isLineHolder(node) ? '' : '\n'
  return isVoicePreview(node) ? '' : [...node.childNodes].map(editorText).join('')
}

function editorLength(node: Node): number {
  if (node instanceof Text) return node.length
  if (isChip(node)) return 1
  if (node instanceof HTMLBRElement) return isLineHolder(node) ? 0 : 1
  let length = 0
  if (!isVoicePreview(node)) for (const child of node.childNodes) length += editorLength(child)
  return length
}

export function textAround(root: HTMLElement, range: AbstractRange): { before: string; after: string } {
  const text = editorText(root)
  const { start, end } = rangeOffsets(root, range)
  return { before: text.slice(0, start), after: text.slice(end) }
}

export function rangeOffsets(root: HTMLElement, range: AbstractRange): SelectionOffsets {
  const start = offsetOf(root, range.startContainer, range.startOffset)
  return { start, end: range.collapsed ? start : offsetOf(root, range.endContainer, range.endOffset) }
}

export function selectOffsets(root: HTMLElement, { start, end }: SelectionOffsets): void {
  getSelection()?.setBaseAndExtent(...pointAt(root, start), ...pointAt(root, end))
}

function offsetOf(root: HTMLElement, container: Node, offset: number): number {
  const enclosing = pieceAround(container)
  const lengthOf = (nodes: Node[]) => nodes.reduce((sum, node) => sum + editorLength(node), 0)

  let total = enclosing
    ? lengthOf([enclosing])
    : container instanceof Text
      ? offset
      : lengthOf([...container.childNodes].slice(0, offset))
  for (let node: Node | null = enclosing ?? container; node && node !== root; node = node.parentNode) {
    for (let sibling = node.previousSibling; sibling; sibling = sibling.previousSibling)
      total += lengthOf([sibling])
  }
  return total
}

function pointAt(parent: Node, offset: number): [Node, number] {
  let rest = offset
  for (const [index, child] of parent.childNodes.entries()) {
    const length = editorLength(child)
    // A long text is split into blocks. At the end of such a block, the caret would be invisible, so put it
    // at the start of the next block.
    const isSheetEnd = isSheet(child) || isSheet(child.nextSibling)
    if (isSheetEnd && rest >= length && child.nextSibling) {
      rest -= length
      continue
    }
    if (isSheet(child)) return pointAt(child, rest)
    if (child instanceof Text && rest <= length) return [child, rest]
    if (rest === 0) return [parent, index]
    if (rest < length) return pointAt(child, rest)
    rest -= length
  }
  return [parent, parent.childNodes.length]
}

export type TriggerMatch = {
  query: string
  /** The range from the "@", "$" or "/" to the caret. */
  range: Range
}

/**
 * Returns the trigger before the caret. "@" and "$" only count at the start of a word, "/" only at the start
 * of the prompt.
 */
export function findTriggerAtCaret(root: HTMLElement, trigger: '@' | '$' | '/'): TriggerMatch | undefined {
  const caret = editorRange(root)
  const node = caret?.startContainer
  if (!caret?.collapsed || !(node instanceof Text)) return undefined

  let start = caret.startOffset
  while (start > 0 && !/\s/.test(node.data.charAt(start - 1))) start--
  const word = node.data.slice(start, caret.startOffset)
  if (word.lastIndexOf(trigger) !== 0) return undefined

  const range = caret.cloneRange()
  range.setStart(node, start)
  if (trigger === '/' && /[^\n]/.test(textAround(root, range).before)) return undefined
  return { query: word.slice(1), range }
}

/** Whether the caret is on the first or last visible line. A long line that wraps counts as several. */
export function caretLineEdges(root: HTMLElement): { first: boolean; last: boolean } {
  const selection = getSelection()
  const caret = editorRange(root)?.cloneRange()
  if (!selection || !caret?.collapsed) return { first: false, last: false }
  // Move the caret to both ends of its visible line, and check whether there is text beyond them. Don't move
  // it up or down by a line instead: from the second line, it could also reach the start of the editor.
  const aroundLineEnd = (direction: 'backward' | 'forward') => {
    selection.modify('move', direction, 'lineboundary')
    const around = textAround(root, editorRange(root) ?? caret)
    selectRange(caret)
    return around
  }
  return { first: aroundLineEnd('backward').before === '', last: aroundLineEnd('forward').after === '' }
}

/** Scrolls to the caret. Browsers only do that for their own edits. */
export function revealCaret(root: HTMLElement): void {
  const caret = editorRange(root)?.cloneRange()
  if (!caret || root.scrollHeight <= root.clientHeight) return
  if (textAround(root, caret).after === '') return root.scrollTo({ top: root.scrollHeight })

  // A caret on an empty line has no bounding box, so use the next character.
  caret.setEnd(...pointAt(root, rangeOffsets(root, caret).end + 1))
  const line = caret.getBoundingClientRect()
  const view = root.getBoundingClientRect()
  root.scrollTop += Math.min(line.top - view.top, 0) + Math.max(line.bottom - view.bottom, 0)
}
