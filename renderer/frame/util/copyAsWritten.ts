/**
 * Makes copied text match the original text. Browsers copy each part of a chip as a separate line, and each
 * formula twice, so `markdown.css` shows both as plain text while the selection is read. Browsers also leave
 * out the empty lines of a diff, so these get a line break meanwhile.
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
