import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { draftContentFromSideChatEntry } from './sideChatDraft.ts'
import { useSideChatPanelStore } from './useSideChatPanelStore.ts'

const OWNER_ID = 'side-chats'

/**
 * Keeps the files of side chat drafts. The desktop shell stores these drafts, but their files are in this
 * browser, which deletes files that no stored draft refers to. So one draft refers to them all, including
 * those of a first message, which is sent after its composer was removed. Returns a function that stops this.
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
