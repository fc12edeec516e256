/*
 * Finds text in rendered elements, highlights it and scrolls to it. Matches are searched in the
 * joined text of the visible nodes and mapped back to DOM ranges, which the other functions take
 * as input. Highlights are registered for the whole document, so setting new ones replaces those
 * of any earlier search.
 */
import { textMatchOffsets } from '../../contracts/helpers/textMatches.ts'

const HIGHLIGHTS_MARK = 'data-quorvane-find-highlights'
const SCROLL_MARGIN = 56

export function countTextMatches(text: string, query: string, caseSensitive: boolean): number {
  return textMatchOffsets(text, query, caseSensitive).length
}

/** Finds the matches in the visible text of an element. A match may span several nodes. */
export function findTextRanges(root: Element, query: string, caseSensitive: boolean): Range[] {
  const spans: { node: Node; start: number; end: number }[] = []
  let text = ''
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    // Skipped text doesn't enter `text` either, so a match can join the text before and after a
    // hidden element.
    if (!node.nodeValue || node.parentElement?.closest('[hidden], [aria-hidden=true]') !== null) continue
    spans.push({ node, start: text.length, end: text.length + node.nodeValue.length })
    text += node.nodeValue
  }
  // Moves only forward through the spans, so the offsets must ascend and matches must not overlap.
  // This avoids searching from the first span for each match.
  let at = 0
  function pointAt(offset: number, isEnd: boolean): [Node, number] {
    // At a border between nodes, a start belongs to the next node and an end to the previous one.
    // With 'foo' and 'bar', a match of 'bar' starts at 0 in the second node, while a match of
    // 'foo' ends at 3 in the first.
    while (isEnd ? spans[at]!.end < offset : spans[at]!.end <= offset) at++
    return [spans[at]!.node, offset - spans[at]!.start]
  }
  return textMatchOffsets(text, query, caseSensitive).map((offset) => {
    const range = new Range()
    range.setStart(...pointAt(offset, false))
    range.setEnd(...pointAt(offset + query.length, true))
    return range
  })
}

export function setFindHighlights(ranges: readonly Range[], current: Range | undefined): void {
  if (!('highlights' in CSS)) return
  document.documentElement.toggleAttribute(HIGHLIGHTS_MARK, ranges.length > 0 || current !== undefined)
  CSS.highlights.set('xv-find', new Highlight(...ranges))
  // The higher priority paints the current match above the general highlight when both cover the
  // same text.
  if (current) CSS.highlights.set('xv-find-current', Object.assign(new Highlight(current), { priority: 1 }))
  else CSS.highlights.delete('xv-find-current')
}

export function clearFindHighlights(): void {
  document.documentElement.removeAttribute(HIGHLIGHTS_MARK)
  CSS.highlights?.delete('xv-find')
  CSS.highlights?.delete('xv-find-current')
}

export function scrollRangeIntoView(container: Element, range: Range, { horizontally = false } = {}): void {
  for (
    let box = range.startContainer.parentElement;
    box && box !== container;
    box = container.contains(box) ? box.parentElement : null
  ) {
    if (box.scrollHeight <= box.clientHeight || !/auto|scroll/.test(getComputedStyle(box).overflowY)) continue
    // Measured again for each box, because scrolling an inner box moves the match.
    const now = range.getBoundingClientRect()
    const { top } = box.getBoundingClientRect()
    box.scrollTop += overhang(now.top, now.bottom, top, top + box.clientHeight)
  }
  const box = range.getBoundingClientRect()
  // A match without a rendered box has no position to scroll to.
  if (box.width === 0 && box.height === 0) return
  const { top, bottom } = container.getBoundingClientRect()
  container.scrollTop += overhang(box.top, box.bottom, top + SCROLL_MARGIN, bottom - SCROLL_MARGIN)
  const inner = range.commonAncestorContainer
  if (!horizontally || !container.contains(inner)) return

  for (
    let element = inner instanceof Element ? inner : inner.parentElement;
    element && element !== container;
    element = element.parentElement
  ) {
    if (
      element.scrollWidth <= element.clientWidth ||
      !/auto|scroll/.test(getComputedStyle(element).overflowX)
    )
      continue
    const left = element.getBoundingClientRect().left + element.clientLeft
    const now = range.getBoundingClientRect()
    element.scrollLeft += overhang(now.left, now.right, left, left + element.clientWidth)
  }
}

/**
 * Returns how far to scroll: negative towards the start, positive towards the end, 0 if the range
 * fits. With limits 156 and 544, a range from 620 to 640 gives 96, and one from 120 to 140 gives
 * -36.
 */
function overhang(start: number, end: number, min: number, max: number): number {
  return start < min ? start - min : Math.max(0, end - max)
}
