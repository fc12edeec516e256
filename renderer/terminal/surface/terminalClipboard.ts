import type { Terminal } from '@xterm/xterm'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { isMacPlatform } from '../../runtime/bridge.ts'
import { commandLetter } from '../../runtime/values/commandLetter.ts'

/** A second Control+C this soon after a copy is meant for the program. */
const INTERRUPT_WITHIN_MS = 500

export function copySelection(widget: Terminal, text = widget.getSelection()): void {
  ignoreFailure(copyText(text))
  widget.clearSelection()
}

export async function pasteClipboard(widget: Terminal): Promise<void> {
  const text = await navigator.clipboard.readText()
  if (text) widget.paste(text)
}

/** Answers false for the keys that the widget must not see. */
export function createKeyFilter(widget: Terminal): (event: KeyboardEvent) => boolean {
  let copiedAt = -Infinity
  return (event) => {
    const isMac = isMacPlatform()
    const isPrimary = isMac ? event.metaKey && !event.ctrlKey : event.ctrlKey && !event.metaKey
    if (event.type !== 'keydown' || event.shiftKey || event.altKey || !isPrimary) return true
    const key = commandLetter(event)
    // The browser's own paste reaches the widget, needs no permission and also works over plain HTTP.
    if (key === 'v' || key === 'w') return false
    if (key !== 'c' || !widget.hasSelection()) return true
    if (!isMac && event.timeStamp - copiedAt < INTERRUPT_WITHIN_MS) return true
    copiedAt = event.timeStamp
    event.preventDefault()
    copySelection(widget)
    return false
  }
}
