import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { draftContentFromSideChatEntry } from './sideChatDraft.ts'
import { useSideChatPanelStore } from './useSideChatPanelStore.ts'

const OWNER_ID = 'side-chats'

/**
 * Keeps the files that are attached to side chat drafts. The browser deletes files that none of its own
 * drafts refers to, but side chat drafts are stored in the desktop shell. So an extra draft in the browser
 * refers to all these files, including those of a first message that is still being sent. Returns a function
 * that stops this.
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
