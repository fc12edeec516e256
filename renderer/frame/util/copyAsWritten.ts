/**
 * Makes copied text match the original text. While the browser reads the selection, `markdown.css` shows
 * chips and formulas as plain text, because browsers copy each part of a chip as a separate line, and each
 * formula twice. The empty lines of a diff get a line break, because browsers would leave them out.
 */
export function copyAsWritten(): void {
  // The browser reads the selection after the last "copy" listener, but before any other task. So show the
  // plain text now, and restore the page in the next task.
  document.addEventListener('copy', () => void setTimeout(showAsWritten()))
}

/** Returns the selected text as it would be copied. */
export function selectionAsWritten(selection: Selection): string {
  const endShowing = showAsWritten()
  const text = selection.toString()
  endShowing()
  return text
}

function showAsWritten(): () => void {
  const { dataset } = document.documentElement
  dataset.copying = ''
  const breaks = emptyDiffLines().map((line) => line.appendChild(document.createElement('br')))
  return () => {
    delete dataset.copying
    for (const each of breaks) each.remove()
  }
}

function emptyDiffLines(): Element[] {
  const selection = getSelection()
  return [...document.querySelectorAll('.diff-line-syntax-raw, .diff-line-content-raw')].filter(
    (line) => !/[^\r\n]/.test(line.textContent) && selection?.containsNode(line, true),
  )
}
