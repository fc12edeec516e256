import type { FilePickerOptions } from '../../renderer/contracts/procedures/groups/desktop.ts'
import type { WindowLink } from './openLink.ts'
import { HELD_FILES } from './preloadValues.ts'

/**
 * Opens the system's file dialog from a desktop window. Ignores the requested title and start folder: the
 * window is a page in a browser, and a page can set neither.
 */
export async function pickFiles(
  link: WindowLink,
  { filters = [] }: FilePickerOptions,
): Promise<string[] | null> {
  const extensions = filters.flatMap((filter) => filter.extensions)
  const input = document.createElement('input')
  input.type = 'file'
  input.multiple = true
  if (!extensions.includes('*')) input.accept = extensions.map((extension) => `.${extension}`).join()
  await link.call('grantGesture')
  await new Promise((resolve) => {
    input.onchange = input.oncancel = resolve
    input.click()
  })
  return input.files?.length ? pathsOf(link, [...input.files]) : null
}

/**
 * The client asks for the paths of dropped files during the drop event, but only the desktop shell can read
 * them. So this stops the real event, asks the shell, and then dispatches a copy.
 */
export function followFileDrops(link: WindowLink): (files: readonly File[]) => string[] {
  const paths = new WeakMap<File, string>()
  addEventListener(
    'drop',
    async (drop) => {
      const { dataTransfer: real, clientX, clientY, altKey, ctrlKey, metaKey, shiftKey } = drop
      if (!drop.isTrusted || !real?.files.length) return
      drop.preventDefault()
      drop.stopImmediatePropagation()
      // Copy the files, because the browser empties the original event after its listeners have run.
      const dataTransfer = new DataTransfer()
      for (const type of real.types) if (type !== 'Files') dataTransfer.setData(type, real.getData(type))
      for (const file of real.files) dataTransfer.items.add(file)
      const files = [...dataTransfer.files]
      const target = drop.composedPath()[0]
      // An image dragged out of a page has no path, but can still be dropped.
      const found = await pathsOf(link, files).catch((): string[] => [])
      files.forEach((file, index) => paths.set(file, found[index] ?? ''))
      const place = { clientX, clientY, altKey, ctrlKey, metaKey, shiftKey }
      target?.dispatchEvent(
        new DragEvent('drop', { ...place, dataTransfer, bubbles: true, cancelable: true, composed: true }),
      )
    },
    { capture: true },
  )
  return (files) => Array.from(files).flatMap((file) => paths.get(file) || [])
}

const held = new Map<number, File>()
let lastHeld = 0

function pathsOf(link: WindowLink, files: File[]): Promise<string[]> {
  Reflect.set(window, Symbol.for(HELD_FILES), held)
  return Promise.all(
    files.map((file) => {
      const number = (lastHeld += 1)
      held.set(number, file)
      return link.call<string>('pathOfHeldFile', number).finally(() => held.delete(number))
    }),
  )
}
