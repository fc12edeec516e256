/**
 * What is copied reads as it was written. Browsers put each box of a chip on a line of its own, and take a formula twice, so
 * `markdown.css` sets both as plain words while one takes the selection. Of a diff they would leave out the empty lines.
 */
export function copyAsWritten(): void {
  // The browser reads the selection after the last listener, and before any other task.
  document.addEventListener('copy', () => void setTimeout(showAsWritten()))
}

/** The selected text as a copy has it, for whoever takes it another way. */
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
