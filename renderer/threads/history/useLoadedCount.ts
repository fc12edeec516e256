import { useAppStore } from '../../state/app/store.ts'
import { olderHistoryCursor } from './paging.ts'

/** Formats a count over a thread's loaded messages, with a `+` if there are older ones. */
export function useLoadedCount(threadId: string, count: number): string {
  const isCut = useAppStore(() => olderHistoryCursor(threadId) != null)
  return isCut ? `${count}+` : String(count)
}
