import { copyText } from '../util/copyText.ts'
import type { EditableTarget, TextMenuTargets } from './textMenuTargets.ts'

/*
 * These functions first try the browser's own commands, because they keep the field's undo history and notify
 * editors. If the browser refuses a command, as all do with `paste`, the clipboard is used directly.
 */

export async function copySelection({ editable, pageSelection }: TextMenuTargets): Promise<void> {
  const text = editable ? editable.selectedText : pageSelection?.text
  if (!text) return
  if (editable) restoreSelection(editable)
  else selectRange(pageSelection?.range)
  if (!document.execCommand('copy')) await copyText(text)
}

export async function cutSelection(editable: EditableTarget): Promise<void> {
  restoreSelection(editable)
  if (document.execCommand('cut')) return
  await copyText(editable.selectedText)
  if (editable.kind === 'input') return replaceInInput(editable, '')
  if (!editable.range || !editable.element.textContent.includes(editable.selectedText)) return
  editable.range.deleteContents()
  editable.element.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'deleteByCut' }))
}

export async function pasteInto(editable: EditableTarget): Promise<void> {
  const { element } = editable
  const contentOf = () => (editable.kind === 'input' ? editable.element.value : element.innerHTML)
  const before = contentOf()
  restoreSelection(editable)
  if (document.execCommand('paste')) return
  // If the user denies access to the clipboard, paste nothing and show no error.
  const text = await navigator.clipboard?.readText().catch(() => '')
  const clipboardData = new DataTransfer()
  if (text) clipboardData.setData('text/plain', text)
  else if (editable.kind === 'contenteditable')
    for (const picture of await copiedPictures()) clipboardData.items.add(picture)
  // While the browser asked for permission to read the clipboard, the user may have gone on typing. Don't
  // paste into a changed text.
  if (clipboardData.items.length === 0 || !element.isConnected || contentOf() !== before) return
  restoreSelection(editable)
  const paste = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData })
  if (editable.kind === 'contenteditable' && !element.dispatchEvent(paste)) return
  if (!text) return
  if (!document.execCommand('insertText', false, text) && editable.kind === 'input')
    replaceInInput(editable, text)
}

async function copiedPictures(): Promise<File[]> {
  const copied = (await navigator.clipboard?.read?.().catch(() => [])) ?? []
  const pictures = copied.map(async (item) => {
    const type = item.types.find((each) => each.startsWith('image/'))
    return type ? [new File([await item.getType(type)], 'image', { type })] : []
  })
  return (await Promise.all(pictures)).flat()
}

export function selectAll({ editable, selectAllRoot }: TextMenuTargets): void {
  editable?.element.focus()
  if (editable?.kind === 'input') return editable.element.select()
  const root = editable?.element ?? selectAllRoot
  if (root) getSelection()?.selectAllChildren(root)
}

function restoreSelection(editable: EditableTarget): void {
  editable.element.focus()
  if (editable.kind === 'contenteditable') return selectRange(editable.range)
  const { element, start, end, direction } = editable
  // Fields for numbers and email addresses have no selection, and throw if it is set.
  if (element.selectionStart !== null) element.setSelectionRange(start, end, direction)
}

function selectRange(range: Range | undefined): void {
  if (!range) return
  getSelection()?.removeAllRanges()
  getSelection()?.addRange(range)
}

function replaceInInput(
  { element, start, end }: Extract<EditableTarget, { kind: 'input' }>,
  text: string,
): void {
  const value = element.value.slice(0, start) + text + element.value.slice(end)
  // Bypasses React's own setter on the element. Otherwise, React would see no change and ignore the event.
  Reflect.set(Object.getPrototypeOf(element) as object, 'value', value, element)
  element.dispatchEvent(new Event('input', { bubbles: true }))
  if (element.selectionStart !== null) element.setSelectionRange(start + text.length, start + text.length)
}
