/*
 * Browsers lay out a block of text again on each key press. With a long pasted log, that takes half a second.
 * The lines of a long text are therefore split into blocks of a few pages, called sheets. The text stays the
 * same: each sheet ends with its own line feed, and all code that reads the editor looks inside sheets. The
 * last line is never in a sheet, because the caret must be able to get behind it.
 */

const SHEET_LENGTH = 8000
const LONGEST_RUN = 30_000

export const isSheet = (node: Node | null | undefined): node is HTMLElement =>
  node instanceof HTMLElement && 'sheet' in node.dataset

/**
 * Runs an edit that deletes content. If it spans two sheets (blocks of a long text), removes these sheets, so
 * that their lines are joined.
 */
export function deleteAcrossSheets(range: Range, edit: () => void): void {
  const sheets = [range.startContainer, range.endContainer].map(sheetAround)
  edit()
  if (sheets[0] !== sheets[1]) for (const sheet of sheets) if (sheet) unwrap(sheet)
}

/**
 * Whether a range spans several sheets of a long text. Browsers lose line feeds when they delete such a
 * range.
 */
export const spansSheets = ({ startContainer, endContainer }: Range): boolean =>
  sheetAround(startContainer) !== sheetAround(endContainer)

function sheetAround(node: Node): HTMLElement | undefined {
  const element = node instanceof Element ? node : node.parentElement
  return element?.closest<HTMLElement>('[data-sheet]') ?? undefined
}

const NEAR = '[data-sheet=near]'

/**
 * Renders the sheets (blocks of a long text) around the caret. Call it before each key press: browsers don't
 * render sheets out of view, and Backspace would delete such a sheet as a whole.
 */
export function drawSheetsAround(root: HTMLElement, { startContainer, startOffset }: Range): void {
  let child = startContainer === root ? (root.childNodes[startOffset] ?? root.lastChild) : startContainer
  while (child && child.parentNode !== root) child = child.parentNode
  const around = [child?.previousSibling, child, child?.nextSibling]
  for (const sheet of root.querySelectorAll<HTMLElement>(NEAR))
    if (!around.includes(sheet)) sheet.dataset.sheet = ''
  for (const sheet of around) if (isSheet(sheet)) sheet.dataset.sheet = 'near'
}

/**
 * Removes the marks of the blocks near the caret. Copies of the editor's content can then be compared,
 * wherever the caret was.
 */
export function forgetCaret(copy: DocumentFragment): void {
  for (const sheet of copy.querySelectorAll<HTMLElement>(NEAR)) sheet.dataset.sheet = ''
}

/** Adds the missing line feed where the browser has joined or split two blocks of a long text. */
export function endLinesOfSheets(root: HTMLElement): void {
  for (const child of root.childNodes) if (isOpenAtBorder(child)) endLine(child)
}

/**
 * Long texts are divided into blocks, called sheets. Returns a function that repairs this division after an
 * edit, or undefined if nothing has to change, as with most texts. The caller must restore the caret.
 */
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

/** Whether this block of text has become too long. A block with a single long line can't be split. */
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

/**
 * Returns the range of complete lines in a text node. Leaves out the last line, and also the first one if it
 * begins in the previous node.
 */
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
