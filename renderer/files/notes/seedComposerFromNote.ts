import { useAppStore } from '../../state/app/store.ts'
import { uncoverPanes } from '../../shell/layout/dismissSidePanel.ts'
import type { ComposerSeedOptions } from '../../state/drafts/composerSeed.ts'
import { openNewThreadDraft } from '../../threads/actions/navigation/newThreadDrafts.ts'

/** Opens a new thread in the project, with this text in its composer. */
export function seedComposerFromNote(projectId: string, text: string, options?: ComposerSeedOptions): void {
  if (text.trim() === '') return
  useAppStore.getState().setComposerSeed(projectId, text.trim(), options)
  uncoverPanes()
  openNewThreadDraft(projectId)
}
