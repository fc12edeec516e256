/*
 * Browsers lay out a block of text anew at each key, all of it: with a pasted log that takes half a second. So the lines
 * of a long text stand in blocks of some pages each, called sheets. They change nothing of the text: each ends with its
 * own line feed, and every reader passes through them. The last line is never in one, as the caret must get behind it.
 */

const SHEET_LENGTH = 8000
const LONGEST_RUN = 30_000

export const isSheet = (node: Node | null | undefined): node is HTMLElement =>
  node instanceof HTMLElement && 'sheet' in node.dataset

/** Joins the sheets between which code deletes. */
export function deleteAcrossSheets(range: Range, edit: () => void): void {
  const sheets = [range.startContainer, range.endContainer].map(sheetAround)
  edit()
  if (sheets[0] !== sheets[1]) for (const sheet of sheets) if (sheet) unwrap(sheet)
}

/** Browsers lose line feeds when they delete between sheets. */
export const spansSheets = ({ startContainer, endContainer }: Range): boolean =>
  sheetAround(startContainer) !== sheetAround(endContainer)

function sheetAround(node: Node): HTMLElement | undefined {
  const element = node instanceof Element ? node : node.parentElement
  return element?.closest<HTMLElement>('[data-sheet]') ?? undefined
}

const NEAR = '[data-sheet=near]'

/**
 * Sheets out of view aren't drawn, and keys pass over what isn't drawn: Backspace would take the whole of it. Called
 * before each key, so that those around the caret are there.
 */
export function drawSheetsAround(root: HTMLElement, { startContainer, startOffset }: Range): void {
  let child = startContainer === root ? (root.childNodes[startOffset] ?? root.lastChild) : startContainer
  while (child && child.parentNode !== root) child = child.parentNode
  const around = [child?.previousSibling, child, child?.nextSibling]
  for (const sheet of root.querySelectorAll<HTMLElement>(NEAR))
    if (!around.includes(sheet)) sheet.dataset.sheet = ''
  for (const sheet of around) if (isSheet(sheet)) sheet.dataset.sheet = 'near'
}

/** Makes copies alike that differ only in where the caret was. */
export function forgetCaret(copy: DocumentFragment): void {
  for (const sheet of copy.querySelectorAll<HTMLElement>(NEAR)) sheet.dataset.sheet = ''
}

/** Where a browser joins or parts sheets, their border stands for the line feed. */
export function endLinesOfSheets(root: HTMLElement): void {
  for (const child of root.childNodes) if (isOpenAtBorder(child)) endLine(child)
}

/** What else has to be done after an edit: nothing with a text of usual length. The caller keeps the caret. */
export function sheetRepairs(root: HTMLElement): (() => void) | undefined {
  const children = [...root.childNodes]
  const sheets = children.filter(isSheet)
  const last = children.findLast((child) => !(child instanceof HTMLBRElement))
  const isShort = sheets.length < 4 && textLength(root) <= LONGEST_RUN
  const outgrown = isShort ? sheets : sheets.filter((sheet) => sheet === last || isOutgrown(sheet))
  if (outgrown.length === 0 && !children.some(isSplittable)) return undefined
  return () => {
    outgrown.forEach(unwrap)
    root.normalize()
    for (const text of [...root.childNodes].filter(isSplittable)) splitIntoSheets(text)
  }
}

function textLength(node: Node): number {
  if (node instanceof Text) return node.length
  let length = 0
  for (const child of node.childNodes) length += textLength(child)
  return length
}

/** A line that is longer by itself stays as it is. */
function isOutgrown(sheet: HTMLElement): boolean {
  if (textLength(sheet) <= LONGEST_RUN) return false
  const text = sheet.textContent
  return text.indexOf('\n') < text.length - 1
}

function isOpenAtBorder(child: Node): boolean {
  const next = child.nextSibling
  if (!next || !(isSheet(child) || isSheet(next))) return false
  const last = isSheet(child) ? child.lastChild : child
  return !(last instanceof Text && last.data.endsWith('\n'))
}

function endLine(child: ChildNode): void {
  if (!isSheet(child)) return child.after('\n')
  if (child.lastChild instanceof HTMLBRElement) child.lastChild.remove()
  child.append('\n')
}

const unwrap = (sheet: HTMLElement) => sheet.replaceWith(...sheet.childNodes)

function isSplittable(node: Node): node is Text {
  if (!(node instanceof Text) || node.length <= LONGEST_RUN) return false
  const { start, end } = wholeLines(node)
  return start < end
}

/** Without the first line, when something stands before the text on it, and without the last. */
function wholeLines({ data, previousSibling }: Text): { start: number; end: number } {
  const start = previousSibling && !isSheet(previousSibling) ? data.indexOf('\n') + 1 : 0
  return { start, end: data.lastIndexOf('\n', data.length - 2) + 1 }
}

function splitIntoSheets(text: Text): void {
  const { data } = text
  const { start, end } = wholeLines(text)
  const pieces: (Node | string)[] = start > 0 ? [data.slice(0, start)] : []
  let from = start
  while (from < end) {
    const whole = data.lastIndexOf('\n', Math.min(from + SHEET_LENGTH, end) - 1) + 1
    const to = whole > from ? whole : data.indexOf('\n', from) + 1
    const sheet = document.createElement('div')
    sheet.dataset.sheet = ''
    sheet.append(data.slice(from, to))
    pieces.push(sheet)
    from = to
  }
  text.replaceWith(...pieces, data.slice(end))
}
