import { headLineRange, sedPrintRange, tailLineRange } from './lineRanges.ts'
import { commandName } from './parseShellLine.ts'

export type FileView = { paths: string[]; lines?: string }

const viewers: ReadonlySet<string> = new Set(
  'cat bat batcat less more nl tac head tail ghead gtail'.split(' '),
)
/** Flags of `head`, `tail`, `bat` and similar commands that take the next word as their value. */
const valueFlags =
  /^(?:-n|-c|-v|-b|-w|-s|-i|--lines|--bytes|--style|--theme|--paging|-l|--language|-r|--line-range)$/

/** Returns the files that a command prints, and which lines of them. */
export function fileView(words: readonly string[], filters: readonly string[][]): FileView | undefined {
  const range = sedPrintRange(words) ?? tailLineRange(words) ?? headLineRange(words)
  if (range?.path) return { paths: [range.path], lines: withEnd(range.lines, words, filters) }
  if (!viewers.has(commandName(words))) return undefined
  const takesValues = !['cat', 'tac'].includes(commandName(words))
  const paths = words.filter((word, index) => {
    const isValue = takesValues && index > 1 && valueFlags.test(words[index - 1]!)
    return index > 0 && !word.startsWith('-') && !isValue
  })
  if (paths.length === 0) return undefined
  // The first filter may select some of the file's lines, such as `sed` in `nl -ba file | sed -n 5,10p`.
  const [filter] = filters
  const picked = filter && paths.length === 1 ? (sedPrintRange(filter) ?? headLineRange(filter)) : undefined
  return { paths, ...(picked && !picked.path && { lines: picked.lines }) }
}

/**
 * Adds the last line number to a range that two commands select together, as in `tail -n +20 file | head
 * -30`.
 */
function withEnd(start: string, words: readonly string[], filters: readonly string[][]): string {
  const count = /^1-(\d+)$/.exec((filters[0] && headLineRange(filters[0])?.lines) ?? '')?.[1]
  const isOpen = tailLineRange(words) !== undefined && count !== undefined
  return isOpen ? `${start}-${Number(start) + Number(count) - 1}` : start
}
