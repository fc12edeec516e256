import type { IBuffer, IBufferCellPosition, ILink, ILinkProvider, Terminal } from '@xterm/xterm'
import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import type { FileLinkSource } from './createFileLinkSource.ts'

/** A part of the screen as a single text, with the cell of each UTF-16 unit. */
type Stretch = { text: string; cells: IBufferCellPosition[] }

const MAX_REACH = 2048
const MAX_MARGIN = 4
const ADDRESS_CHARACTER = String.raw`[^\s"'!*(){}|\\^<>${'`'}\0-\x1f\x7f]`
const SCHEME = '(?:https?|HTTPS?)://'
const ADDRESS = new RegExp(
  String.raw`${SCHEME}${ADDRESS_CHARACTER}*[^\s"':,.!?{}|\\^~[\]${'`'}()<>\0-\x1f\x7f]`,
  'g',
)
const ENDS_IN_ADDRESS = new RegExp(`${SCHEME}${ADDRESS_CHARACTER}*$`)
const ADDRESS_ENDING = new RegExp(`${ADDRESS_CHARACTER}+$`)

/** Finds web addresses and file references, even if the terminal or the program has wrapped them. */
export class TerminalLinkProvider implements ILinkProvider {
  readonly #widget: Pick<Terminal, 'buffer' | 'cols'>
  readonly #openUrl: (url: string) => void
  readonly #files: FileLinkSource | undefined
  readonly #foldersAt: (row: number) => string[]

  constructor(
    widget: Pick<Terminal, 'buffer' | 'cols'>,
    openUrl: (url: string) => void,
    files?: FileLinkSource,
    foldersAt: (row: number) => string[] = () => [],
  ) {
    this.#widget = widget
    this.#openUrl = openUrl
    this.#files = files
    this.#foldersAt = foldersAt
  }

  provideLinks(y: number, answer: (links: ILink[] | undefined) => void): void {
    const { text, cells } = readAround(this.#widget.buffer.active, y - 1, this.#widget.cols)
    const link = (start: number, shown: string, activate: () => void): ILink => ({
      range: { start: cells[start]!, end: cells[start + shown.length - 1]! },
      text: shown,
      activate,
    })
    const addresses = [...text.matchAll(ADDRESS)]
    const references = (this.#files?.findRefs(text) ?? []).filter(({ start, text: shown }) =>
      addresses.every(({ 0: url, index }) => start >= index + url.length || start + shown.length <= index),
    )
    const links = [
      ...addresses
        .filter(([url]) => isPlainAddress(url))
        .map(({ 0: url, index }) => link(index, url, () => this.#openUrl(url))),
      ...references.map((reference) =>
        link(reference.start, reference.text, () => this.#files?.activate(reference, this.#foldersAt(y - 1))),
      ),
    ].filter(({ range }) => range.start.y <= y && y <= range.end.y)
    answer(links.length > 0 ? links : undefined)
  }
}

/**
 * Whether a web address leads to the host that it displays. Rejects spellings that the browser would
 * interpret differently.
 */
function isPlainAddress(text: string): boolean {
  const url = parseUrl(text)
  if (!url) return false
  const user = url.username && `${url.username}${url.password && `:${url.password}`}@`
  return text.toLowerCase().startsWith(`${url.protocol}//${user}${url.host}`.toLowerCase())
}

function readAround(buffer: IBuffer, row: number, columns: number): Stretch {
  const isWrapped = (at: number) => buffer.getLine(at)?.isWrapped === true
  const endOf = (at: number) => readRow(buffer, at).cells.at(-1)?.x ?? 0
  const isFull = (at: number) => endOf(at) >= columns
  const isFullToMargin = (at: number) => endOf(at) >= columns - MAX_MARGIN
  const reach = Math.ceil(MAX_REACH / columns)
  let first = row
  // Include rows above that are filled to the margin, because an address may start there and continue here.
  while (first > 0 && row - first < reach && (isWrapped(first) || isFullToMargin(first - 1))) first -= 1

  let stretch = readRow(buffer, first)
  for (let next = first + 1; next <= row + reach && buffer.getLine(next); next += 1) {
    const line = readRow(buffer, next)
    const rest = isWrapped(next)
      ? line
      : ((isFull(next - 1) ? addressRest(stretch.text, line) : undefined) ??
        (isFullToMargin(next - 1) ? loneRest(stretch.text, line) : undefined))
    if (!rest && next > row) break
    // If an address continues on this row, skip the space in front of it, but keep the text after it, which
    // may contain other links.
    const added = rest ? sliceStretch(line, line.cells.indexOf(rest.cells[0]!)) : line
    stretch = rest ? { text: stretch.text + added.text, cells: [...stretch.cells, ...added.cells] } : line
  }
  return stretch
}

/** Returns the start of a row if it continues the address at the end of the previous text. */
function addressRest(before: string, line: Stretch): Stretch | undefined {
  if (!ENDS_IN_ADDRESS.test(before) || /^\d+[.)]\s/.test(line.text)) return undefined
  const ending = ADDRESS_ENDING.exec(/^\S*/.exec(line.text)?.[0] ?? '')
  return ending ? sliceStretch(line, ending.index) : undefined
}

/**
 * Some programs wrap an address before the margin, and write only the rest of the address in the next row.
 * Returns that rest.
 */
function loneRest(before: string, line: Stretch): Stretch | undefined {
  const [, margin = '', word = ''] = /^( *)(\S+)$/.exec(line.text) ?? []
  const isRest = ENDS_IN_ADDRESS.test(before) && ADDRESS_ENDING.exec(word)?.index === 0
  return isRest ? sliceStretch(line, margin.length) : undefined
}

function sliceStretch({ text, cells }: Stretch, from: number): Stretch {
  return { text: text.slice(Math.max(0, from)), cells: cells.slice(Math.max(0, from)) }
}

function readRow(buffer: IBuffer, row: number): Stretch {
  const line = buffer.getLine(row)
  const cells: IBufferCellPosition[] = []
  let text = ''
  let written = 0
  for (let column = 0; line && column < line.length; column += 1) {
    const cell = line.getCell(column)
    if (!cell || cell.getWidth() === 0) continue
    text += cell.getChars() || ' '
    while (cells.length < text.length) cells.push({ x: column + 1, y: row + 1 })
    if (cell.getChars()) written = text.length
  }
  const length = buffer.getLine(row + 1)?.isWrapped ? written : text.trimEnd().length
  return { text: text.slice(0, length), cells: cells.slice(0, length) }
}
