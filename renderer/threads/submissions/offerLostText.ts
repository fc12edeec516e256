import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  listDraftAssetPaths,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { retainClientDraftAsset } from './reclaim.ts'

/** Says what became of the place where the user was writing, and keeps the text for a new thread if that is wanted. */
export function offerLostText(
  title: string,
  draft: DraftContent,
  place: { projectId: string; remoteServerId?: string | undefined },
): void {
  if (isEmptyDraft(draft)) return
  const releases = listDraftAssetPaths(draft).map(retainClientDraftAsset)
  toast.warning(title, {
    timeout: 0,
    onClose: () => releases.forEach((release) => release()),
    actionProps: {
      children: t('Keep the text for a new thread'),
      onPress() {
        const { projects, draftContents, saveDraftContent, openDraft } = useAppStore.getState()
        const isSameHost = (project: Project) => project.remoteServerId === place.remoteServerId
        const project =
          projects.find(({ id }) => id === place.projectId) ??
          projects.find((other) => isHomeProject(other) && isSameHost(other)) ??
          projects[0]
        if (!project) return
        saveDraftContent(project.id, mergeDraftContent(draftContents[project.id] ?? emptyDraft, draft))
        // Nobody would look for it there.
        if (project.id !== place.projectId) openDraft(project.id)
      },
    },
  })
}
