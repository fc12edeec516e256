import { useAppStore } from '../../state/app/store.ts'
import { olderHistoryCursor } from './paging.ts'

/** What was counted in a thread's loaded messages, in words that leave room for the older ones. */
export function useLoadedCount(threadId: string, count: number): string {
  const isCut = useAppStore(() => olderHistoryCursor(threadId) != null)
  return isCut ? `${count}+` : String(count)
}
