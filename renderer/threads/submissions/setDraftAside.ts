import { useAppStore } from '../../state/app/store.ts'
import { isEmptyDraft, listDraftAssetPaths } from '../../state/drafts/draftContent.ts'
import { getComposerDraftStore } from '../../state/drafts/getComposerDraftStore.ts'
import { submissionScope } from './submissionRecord.ts'
import { addClientSubmission } from './submissions.ts'

/**
 * Stores a project's half-written draft separately, to make room for another text. A notice then offers to
 * restore it. If it can't be stored, it stays where it is.
 */
export async function setDraftAside(projectId: string): Promise<void> {
  const { draftContents, clearDraftContent } = useAppStore.getState()
  const content = draftContents[projectId]
  const drafts = getComposerDraftStore()
  if (!drafts || !content || isEmptyDraft(content)) return
  const checkpoint = await drafts.checkpoint('project', projectId, content)
  const { draftId, revision } = checkpoint
  await addClientSubmission({
    formatVersion: 1,
    id: crypto.randomUUID(),
    draftId,
    revision,
    scope: submissionScope('project', projectId),
    target: 'local-checkpoint',
    fingerprint: JSON.stringify(content),
    state: 'failed',
    content: { checkpoint, recoveryContent: content },
    assets: listDraftAssetPaths(content),
  })
  await drafts.acknowledge(checkpoint, () => clearDraftContent(projectId))
}
