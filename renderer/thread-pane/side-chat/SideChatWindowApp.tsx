/*
 * Shows one side chat in a conversation window of its own. ConversationWindow gets readInfo, which
 * fetches the entry from the host and puts its title on the document, and a child function that
 * hands the entry to SideChatBody.
 */
import type { SideChatEntry } from '../../contracts/shell/sideChat.ts'
import { callHost } from '../../runtime/bridge.ts'
import { ConversationWindow } from '../windows/ConversationWindow.tsx'
import { SideChatBody } from './SideChatBody.tsx'

/** The root of a side chat's own window. */
export function SideChatWindowApp() {
  return (
    <ConversationWindow
      readInfo={readInfo}
      featureArea="side-chat"
      isRemote={({ source }) => source.remoteServerId !== undefined}
    >
      {(entry) => <SideChatBody entry={entry} />}
    </ConversationWindow>
  )
}

async function readInfo(): Promise<SideChatEntry | null> {
  const entry = await callHost('getSideChatWindowInfo')
  // A null entry leaves the document title as it was.
  if (entry) document.title = entry.title
  return entry
}
