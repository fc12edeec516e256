/** OSC texts such as titles and links, CSI codes such as colours, and single codes. */
const sequences =
  /\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)?|(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]|\x1b[PX^_][^\x1b]*\x1b\\|\x1b[ -/]*[0-~]/g

/** Terminal output as it reads once all is printed: without codes, and without what was printed over. */
export function cleanTerminalText(text: string): string {
  const plain = text.includes('\x1b') || text.includes('\x9b') ? text.replace(sequences, '') : text
  const printed = plain.includes('\r') ? plain.split('\n').map(lastPrinted).join('\n') : plain
  return printed.replace(/[^\n]\x08/g, '').replace(/[\0-\x08\x0b-\x1f\x7f]/g, '')
}

/** A carriage return starts the line anew, as progress bars do. */
function lastPrinted(line: string): string {
  let end = line.length
  while (line[end - 1] === '\r') end--
  return line.slice(line.lastIndexOf('\r', end - 1) + 1, end)
}
