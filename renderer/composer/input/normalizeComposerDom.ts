import { editorRange, rangeOffsets, selectOffsets } from './caret.ts'
import { isChip } from './chips.ts'
import { isBlock, isVoicePreview } from './dom.ts'
import { endLinesOfSheets, sheetRepairs } from './sheets.ts'

/** Removes nested elements that the browser has added during an edit, and keeps the caret in place. */
export function normalizeComposerDom(root: HTMLElement): void {
  if ([...root.children].some(isBlock)) flattenBlocks(root)
  root.normalize()
  endLinesOfSheets(root)
  const repairSheets = sheetRepairs(root)
  if (repairSheets) {
    const range = editorRange(root)
    const caret = range && rangeOffsets(root, range)
    repairSheets()
    if (caret) selectOffsets(root, caret)
  }
  const lastBreak = root.lastChild instanceof HTMLBRElement ? root.lastChild : undefined
  for (const holder of root.querySelectorAll('br[data-line-holder]'))
    if (holder !== lastBreak) holder.remove()

  const last = lastBreak ? lastBreak.previousSibling : root.lastChild
  const needsHolder =
    last instanceof Text
      ? last.data.endsWith('\n')
      : isChip(last) || isVoicePreview(last) || last instanceof HTMLBRElement
  if (needsHolder) (lastBreak ?? root.appendChild(document.createElement('br'))).dataset.lineHolder = ''
  else lastBreak?.remove()
}

function flattenBlocks(root: HTMLElement): void {
  const selection = getSelection()
  let [node, offset] = [selection?.focusNode, selection?.focusOffset ?? 0]
  const hadCaret = root.contains(node ?? null)
  for (const block of [...root.children].filter(isBlock)) {
    // Remove the BR of an empty block. It isn't content: the browser only adds it to give the block a height.
    if (block.lastChild instanceof HTMLBRElement) block.lastChild.remove()
    const lineFeed = new Text(block.previousSibling ? '\n' : '')
    if (node === block) [node, offset] = [lineFeed, lineFeed.length]
    block.replaceWith(lineFeed, ...block.childNodes)
  }
  if (hadCaret && node instanceof Text) selection?.collapse(node, offset)
}
