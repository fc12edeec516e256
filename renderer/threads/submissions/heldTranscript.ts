import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { transcriptContextFromItems } from './transcripts.ts'

/** The items of a conversation that this window has loaded. */
export function listHeldItems(threadId: string): RuntimeItem[] {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  return (runtimeItemIdsByThread[threadId] ?? []).flatMap(
    (id) => runtimeItemsByIdByThread[threadId]?.[id] ?? [],
  )
}

export const buildThreadTranscriptContext = (thread: Thread, sessionLabel: string, budget?: number) =>
  transcriptContextFromItems(thread, sessionLabel, listHeldItems(thread.id), budget)
