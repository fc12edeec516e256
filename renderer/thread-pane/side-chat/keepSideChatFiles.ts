import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { draftContentFromSideChatEntry } from './sideChatDraft.ts'
import { useSideChatPanelStore } from './useSideChatPanelStore.ts'

const OWNER_ID = 'side-chats'

/**
 * The shell has the drafts of side chats, but this browser has the copies of their files, and deletes what no stored draft
 * names. So one names them all, also those of a first message: it is sent after its composer has gone. Returns the end
 * of that.
 */
export function keepSideChatFiles(): () => void {
  return useSideChatPanelStore.subscribe(({ entries }, before) => {
    if (entries === before.entries) return
    const attachments = Object.values(entries)
      .flatMap((entry) => (entry.unsent ? [entry, entry.unsent] : entry))
      .flatMap((draft) => draftContentFromSideChatEntry(draft).attachments)
      .filter(({ path }) => isClientDraftAssetPath(path))
    const { threadDraftContents, saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
    if (isSameData(attachments, threadDraftContents[OWNER_ID]?.attachments ?? [])) return
    if (attachments.length > 0) saveThreadDraftContent(OWNER_ID, { segments: [], attachments })
    else clearThreadDraftContent(OWNER_ID)
  })
}
