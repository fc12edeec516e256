import type { Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft } from '../../state/drafts/draftContent.ts'
import { offerLostText } from './offerLostText.ts'
import { offerTextOfDeletedThread } from './offerTextOfDeletedThread.ts'

/**
 * Call before a listed project goes that its host no longer has: whoever removes one here has taken it out of the list
 * first. Its threads go with it, and what was written in them, too.
 */
export function offerTextOfRemovedProject({ id: projectId, name, remoteServerId }: Project): void {
  const { threads, draftContents } = useAppStore.getState()
  offerLostText(
    t('“{name}” was removed elsewhere while you were writing there.', { name }),
    draftContents[projectId] ?? emptyDraft,
    { projectId, remoteServerId },
  )
  for (const thread of threads) if (thread.projectId === projectId) offerTextOfDeletedThread(thread.id)
}
