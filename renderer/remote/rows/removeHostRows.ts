import { useAppStore } from '../../state/app/store.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { removalPendingProjects } from '../catalog/removalPendingProjects.ts'
import { forgetProjectLocally, forgetVisualThread } from './forgetRows.ts'

/**
 * Removes all projects and threads of a host from this client, and closes their panes. Drafts are kept. They
 * reappear if the host is paired again, because the ids stay the same.
 */
export function removeHostRows(key: string, visualHostId: string): void {
  const isOwn = (row: { remoteServerId?: string }) => row.remoteServerId === key
  const { draftContents, threadDraftContents } = useAppStore.getState()
  runAsHostOriginated(() => {
    const { projects, threads } = useAppStore.getState()
    for (const { id, remoteId = id } of threads.filter(isOwn)) {
      forgetVisualThread({ viewThreadId: id, hostThreadId: remoteId, visualHostId }, { keepsDraft: true })
    }
    for (const { id } of [...projects, ...removalPendingProjects()].filter(isOwn))
      forgetProjectLocally(id, { keepsDrafts: true })
  })
  useAppStore.setState({ draftContents, threadDraftContents })
}
