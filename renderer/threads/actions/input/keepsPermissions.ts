import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { holdsPermissions } from '../../../state/threads/pendingConfig.ts'

/**
 * True if a message must not change its thread's permissions, because this window may show outdated ones: a
 * phone that wakes up sends at once, and only then learns what was forbidden on another device.
 */
export function keepsPermissions({ id, presentationMode }: Thread): true | undefined {
  const pending = useAppStore.getState().pendingByThreadId[id]?.config
  // In a terminal's thread, this window doesn't record whether the user has changed the permissions. So a
  // message there always sets the permissions that this window shows.
  return (presentationMode === 'gui' && !(pending && holdsPermissions(pending))) || undefined
}
