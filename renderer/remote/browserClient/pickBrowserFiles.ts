export type FileFilter = { extensions: readonly string[] }

/** Phones tell of chosen files some time after the page has the focus again. */
const GRACE_MS = 1000

/** Opens the browser's own file dialog. Empty when the user chose nothing. */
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
    // Where a cancelled dialog says so, a guess could only cut off files that arrive late.
    if (!('oncancel' in input)) window.addEventListener('focus', settleSoon)
    input.click()
  })
}
