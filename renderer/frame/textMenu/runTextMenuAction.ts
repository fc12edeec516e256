/*
 * Carries out a chosen menu entry on the targets that were read when the menu opened. Text
 * commands go to `editCommands.ts`, links to the host, the system browser or the clipboard, and
 * quotes to a composer or a side chat. As the function is async, an error thrown directly in a
 * branch also rejects the promise, so callers need only one `catch`.
 */
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { openSystemBrowserUrl } from '../../runtime/values/links.ts'
import { useAppStore } from '../../state/app/store.ts'
import { appendToSideChat } from '../../thread-pane/side-chat/openSideChat.ts'
import { copyText } from '../util/copyText.ts'
import { copySelection, cutSelection, pasteInto, selectAll } from './editCommands.ts'
import type { TextMenuActionId } from './textMenuEntries.ts'
import type { TextMenuTargets } from './textMenuTargets.ts'

export async function runTextMenuAction(id: TextMenuActionId, targets: TextMenuTargets): Promise<unknown> {
  // Each of these may be undefined. The `&&` in the branches then ends the action without doing
  // anything.
  const { editable, link, threadQuote } = targets
  switch (id) {
    case 'cut':
      return editable && cutSelection(editable)
    case 'copy':
      return copySelection(targets)
    case 'paste':
      return editable && pasteInto(editable)
    case 'select-all':
      return selectAll(targets)
    case 'open-in-app-browser':
      return link && callHost('browserCreateTab', { url: link.url, activate: true, reveal: true })
    case 'open-in-system-browser':
      return link && openSystemBrowserUrl(link.url)
    case 'copy-link':
      return link && copyText(link.url)
    case 'add-to-chat':
      return threadQuote && quoteInComposer(threadQuote.threadId, threadQuote.text)
    case 'add-to-side-chat':
      return threadQuote && appendToSideChat(threadQuote.threadId, threadQuote.text)
  }
}

function quoteInComposer(threadId: string, content: string): void {
  // Queues the quote first, so that it is already in the inbox when the focus is requested.
  useComposerInputInboxStore.getState().enqueue(threadId, [{ kind: 'text', content, selection: true }])
  useAppStore.getState().requestComposerFocus(threadId)
}
