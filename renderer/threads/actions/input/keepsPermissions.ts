import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { holdsPermissions } from '../../../state/threads/pendingConfig.ts'

/**
 * True if a message must leave its thread's permissions unchanged, because this window may show outdated
 * ones. For example, a phone that wakes up may send a message before it learns that another device has
 * restricted the permissions.
 */
export function keepsPermissions({ id, presentationMode }: Thread): true | undefined {
  const pending = useAppStore.getState().pendingByThreadId[id]?.config
  // In a terminal's thread, this window doesn't record whether the user has changed the permissions. So a
  // message there always sets the permissions that this window shows.
  return (presentationMode === 'gui' && !(pending && holdsPermissions(pending))) || undefined
}
