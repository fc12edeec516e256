import type { Terminal } from '@xterm/xterm'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { settleFailure, tellFailure } from '../../frame/toast/subjectFailure.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { devicePlatform } from '../../runtime/bridge.ts'
import { commandLetter } from '../../contracts/helpers/commandLetter.ts'

/** A second Control+C this soon after a copy is meant for the program. */
const INTERRUPT_WITHIN_MS = 500
const CLIPBOARD = 'clipboard'

export function copySelection(widget: Terminal, text = widget.getSelection()): void {
  copyText(text).catch(showFailure)
  widget.clearSelection()
}

/** Browsers refuse it for good once the user has said no, and over plain HTTP they have no clipboard to read. */
export async function pasteClipboard(widget: Terminal): Promise<void> {
  try {
    const text = await navigator.clipboard.readText()
    settleFailure(CLIPBOARD)
    if (text) widget.paste(text)
  } catch {
    tellFailure(
      CLIPBOARD,
      t('The browser keeps the clipboard closed. Allow it for this site, or paste with the keyboard.'),
    )
  }
}

/**
 * A program that takes the mouse copies by itself, as OpenCode and Vim do, and can reach the user's clipboard only through the
 * terminal. None may read it, or write where the user isn't at work.
 */
export function takeCopiesOfPrograms(widget: Terminal): void {
  widget.parser.registerOscHandler(52, (data) => {
    const isInUse = document.hasFocus() && widget.textarea === document.activeElement
    // "p" is what X11 pastes with the middle button.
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

/** Answers false for the keys that the widget must not see. */
export function createKeyFilter(widget: Terminal): (event: KeyboardEvent) => boolean {
  let copiedAt = -Infinity
  return (event) => {
    const isMac = devicePlatform() === 'darwin'
    const isPrimary = isMac ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey
    if (event.type !== 'keydown' || event.altKey || !isPrimary) return true
    const key = commandLetter(event)
    if (event.shiftKey) {
      if (isMac || key !== 'c') return true
      // The copy of other terminals. The browser would open its developer tools.
      event.preventDefault()
      if (widget.hasSelection()) copySelection(widget)
      return false
    }
    // The browser's own paste reaches the widget, needs no permission and also works over plain HTTP.
    if (key === 'v') return false
    // Elsewhere it deletes a word in a shell, unless a shortcut has taken it before.
    if (key === 'w' && isMac) return false
    if (key !== 'c' || !widget.hasSelection()) return true
    if (!isMac && event.timeStamp - copiedAt < INTERRUPT_WITHIN_MS) return true
    copiedAt = event.timeStamp
    event.preventDefault()
    copySelection(widget)
    return false
  }
}
