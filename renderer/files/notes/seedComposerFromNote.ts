import { useAppStore } from '../../state/app/store.ts'
import { openNewThreadDraft } from '../../threads/actions/navigation/newThreadDrafts.ts'

/** Opens the project's new-thread draft with this text in its composer. */
export function seedComposerFromNote(projectId: string, text: string): void {
  if (text.trim() === '') return
  useAppStore.getState().setComposerSeed(projectId, text.trim())
  openNewThreadDraft(projectId)
}
