const COLOURS_AND_LINE_ENDS = /(?:\x1b\[|\x9b)[\d;:]*m|\r+(?=\n)/g
const CONTROLS = /[\0-\x08\x0b-\x1f\x7f\x9b]/
/**
 * Matches printed text, CSI codes that move or erase, OSC texts such as titles and links, and codes that
 * print nothing.
 */
const PARTS =
  /([^\0-\x08\n-\x1f\x7f\x9b]+)|(?:\x1b\[|\x9b)([0-?]*)[ -/]*([@-~])|\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)?|\x1b[PX^_][^\x1b]*\x1b\\|\x1b[ -/]*[0-~]|[\0-\x1f\x7f\x9b]/g
const MAX_MOVE = 500

/**
 * Returns terminal output as it reads after everything was printed: without control codes, and without text
 * that was overwritten within its line. The terminal's height is unknown, so text printed again further up
 * becomes a new line.
 */
export function cleanTerminalText(text: string): string {
  const plain = text.replace(COLOURS_AND_LINE_ENDS, '')
  if (!CONTROLS.test(plain)) return plain
  const lines = ['']
  let column = 0
  for (const [part, printed, parameter = '', command = ''] of plain.matchAll(PARTS)) {
    const line = lines.at(-1)!
    const count = Math.min(Number.parseInt(parameter, 10) || 1, MAX_MOVE)
    if (printed) {
      lines[lines.length - 1] = printAt(line, column, printed)
      column += printed.length
    } else if (part === '\n' || (/[ABEFHf]/.test(command) && line.trim() !== '')) {
      lines.push('')
      column = 0
    } else if (part === '\r') column = 0
    else if (part === '\b' || command === 'D') column = Math.max(0, column - count)
    else if (command === 'C') column += count
    else if (command === 'G') column = count - 1
    else if (command === 'K' && parameter !== '1')
      lines[lines.length - 1] = parameter === '2' ? '' : line.slice(0, column)
  }
  return lines.join('\n')
}

function printAt(line: string, column: number, text: string): string {
  if (column === line.length) return line + text
  // Remove the second half of a character whose first half was overwritten.
  const rest = line.slice(column + text.length).replace(/^[\udc00-\udfff]/, '')
  return line.slice(0, column).padEnd(column) + text + rest
}
