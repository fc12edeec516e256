import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { holdsPermissions } from '../../../state/threads/pendingConfig.ts'

/**
 * Whether a message is to bring its thread no other permissions. What a window shows of them may be old: a phone that woke sends
 * at once, and hears only then what was forbidden at the desk.
 */
export function keepsPermissions({ id, presentationMode }: Thread): true | undefined {
  const pending = useAppStore.getState().pendingByThreadId[id]?.config
  // What a terminal is started with isn't tracked.
  return (presentationMode === 'gui' && !(pending && holdsPermissions(pending))) || undefined
}
