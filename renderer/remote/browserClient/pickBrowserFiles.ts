export type FileFilter = { extensions: readonly string[] }

/** How long to wait for the chosen files after the page has regained focus, since phones report them late. */
const GRACE_MS = 1000

/** Opens the browser's file dialog. Resolves with an empty list if the user cancels. */
export function pickBrowserFiles(filters: readonly FileFilter[] = []): Promise<File[]> {
  const input = document.createElement('input')
  input.type = 'file'
  input.multiple = true
  input.hidden = true
  const extensions = filters.flatMap((filter) => filter.extensions)
  input.accept = extensions.map((extension) => `.${extension.replace(/^\./, '')}`).join(',')
  document.body.append(input)

  return new Promise((resolve) => {
    let timer: ReturnType<typeof setTimeout> | undefined
    const settle = () => {
      clearTimeout(timer)
      window.removeEventListener('focus', settleSoon)
      input.remove()
      resolve([...(input.files ?? [])])
    }
    const settleSoon = () => {
      clearTimeout(timer)
      timer = setTimeout(settle, GRACE_MS)
    }
    input.addEventListener('change', settle)
    input.addEventListener('cancel', settle)
    // In browsers without a `cancel` event, only the returning focus shows that the file dialog is closed.
    // Ignore the focus in other browsers, because files that are reported late would be missed.
    if (!('oncancel' in input)) window.addEventListener('focus', settleSoon)
    input.click()
  })
}
