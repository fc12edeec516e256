import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ExtractedContext } from '../../../contracts/records/threads/threadInput.ts'
import { buildThreadTranscriptContext } from '../../../threads/submissions/heldTranscript.ts'
import {
  sideChatSnapshotBudget,
  transcriptContextFromItems,
} from '../../../threads/submissions/transcripts.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { itemsNewestFirst } from '../../../threads/history/itemsNewestFirst.ts'
import { olderHistoryCursor } from '../../../threads/history/paging.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

type Source = { thread: Thread; projectLocation: ProjectLocation; label: string }

/** The conversation so far, for an agent with so much room: from the thread's history, else from its agent's memory. */
export async function readHandoffContext(
  source: Source,
  contextSize: string | undefined,
): Promise<ExtractedContext | null> {
  const { thread, projectLocation, label } = source
  const { id: threadId, agentKind, sessionRef, worktreePath, config } = thread
  const budget = sideChatSnapshotBudget(contextSize)
  const transcript =
    olderHistoryCursor(threadId) === null
      ? buildThreadTranscriptContext(thread, label, budget)
      : transcriptContextFromItems(thread, label, await wholeHistory(thread), budget)
  if (transcript || !sessionRef) return transcript ?? null
  const selection = { model: config.model, effort: config.effort }
  return callHost('extractContext', {
    threadId,
    agentKind,
    sessionRef,
    projectLocation,
    worktreePath,
    selection,
  })
}

/** The pages that a window holds of a long conversation lack what it set out to do. */
async function wholeHistory(thread: Thread): Promise<RuntimeItem[]> {
  const items: RuntimeItem[] = []
  for await (const item of itemsNewestFirst(thread, { compactDetails: true })) items.push(item as RuntimeItem)
  return items.reverse()
}
