import type { Terminal } from '@xterm/xterm'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../frame/toast/subjectFailure.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { devicePlatform } from '../../runtime/bridge.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'

/** If the user presses Control+C again within this time after copying, the program receives it. */
const INTERRUPT_WITHIN_MS = 500
const CLIPBOARD = 'clipboard'

export function copySelection(widget: Terminal, text = widget.getSelection()): void {
  copyText(text).catch(showFailure)
  widget.clearSelection()
}

/**
 * Pastes from the clipboard. This fails if the user has ever refused the permission, or on a page without
 * HTTPS.
 */
export async function pasteClipboard(widget: Terminal): Promise<void> {
  try {
    const text = await navigator.clipboard.readText()
    clearSubjectFailure(CLIPBOARD)
    if (text) widget.paste(text)
  } catch {
    showSubjectFailure(
      CLIPBOARD,
      t('The browser blocks access to the clipboard. Allow it for this site, or paste with the keyboard.'),
    )
  }
}

/**
 * Lets programs copy to the user's clipboard. Programs that handle the mouse, such as OpenCode and Vim, copy
 * by themselves, but can reach the clipboard only through the terminal. They can never read it, and can only
 * write while the user is working in this terminal.
 */
export function takeCopiesOfPrograms(widget: Terminal): void {
  widget.parser.registerOscHandler(52, (data) => {
    const isInUse = document.hasFocus() && widget.textarea === document.activeElement
    // Ignore the selection "p" of X11, which is pasted with the middle mouse button.
    const encoded = isInUse ? /^(?!p;)\w*;([A-Za-z\d+/]+=*)$/.exec(data)?.[1] : undefined
    const text = encoded && decode(encoded)
    if (text) copyText(text).catch(showFailure)
    return true
  })
}

function decode(base64: string): string | undefined {
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(base64), (character) => character.charCodeAt(0)))
  } catch {
    return undefined
  }
}

/** Creates a filter for keys. It returns false for those that the widget must not handle. */
export function createKeyFilter(widget: Terminal): (event: KeyboardEvent) => boolean {
  let copiedAt = -Infinity
  return (event) => {
    const isMac = devicePlatform() === 'darwin'
    const isPrimary = isMac ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey
    if (event.type !== 'keydown' || event.altKey || !isPrimary) return true
    const key = commandLetter(event)
    if (event.shiftKey) {
      if (isMac || key !== 'c') return true
      // Don't let the browser open its developer tools. Control+Shift+C copies, as in other terminals.
      event.preventDefault()
      if (widget.hasSelection()) copySelection(widget)
      return false
    }
    // Let the browser paste into the widget. That needs no permission, and works without HTTPS.
    if (key === 'v') return false
    // On a Mac, Command+W belongs to the app. Elsewhere, Control+W deletes a word in the shell, unless it is
    // a shortcut of the app.
    if (key === 'w' && isMac) return false
    if (key !== 'c' || !widget.hasSelection()) return true
    if (!isMac && event.timeStamp - copiedAt < INTERRUPT_WITHIN_MS) return true
    copiedAt = event.timeStamp
    event.preventDefault()
    copySelection(widget)
    return false
  }
}
