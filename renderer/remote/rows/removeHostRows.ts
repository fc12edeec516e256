import { useAppStore } from '../../state/app/store.ts'
import { runAsHostOriginated } from '../catalog/hostOriginated.ts'
import { removalPendingProjects } from '../catalog/removalPendingProjects.ts'
import { forgetProjectLocally, forgetVisualThread } from './forgetRows.ts'

/**
 * Takes all projects and threads of a host out of this client, with what was open for them. What was written stays: a
 * host that is paired again has the same ids.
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
