import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'

export function useIsCreatingWorktree(threadId: string): boolean {
  return useAppStore(
    ({ provisioningWorktreeThreadIds, threads }) =>
      Boolean(provisioningWorktreeThreadIds[threadId]) &&
      threadsById(threads).get(threadId)?.status === 'launching',
  )
}
