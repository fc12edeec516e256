import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { HostRuntimeItem } from '../../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import type { ExtractedContext } from '../../../contracts/records/threads/threadInput.ts'
import { buildThreadTranscriptContext } from '../../../threads/submissions/heldTranscript.ts'
import {
  sideChatSnapshotBudget,
  transcriptContextFromItems,
  transcriptEntryForItem,
} from '../../../threads/submissions/transcripts.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { itemsNewestFirst } from '../../../threads/history/itemsNewestFirst.ts'
import { olderHistoryCursor } from '../../../threads/history/paging.ts'
import { readFirstRequest } from '../../../threads/history/readFirstRequest.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

type Source = { thread: Thread; projectLocation: ProjectLocation; label: string }

/**
 * The conversation so far, limited to what the new agent's context can hold. Read from the thread's history,
 * or else from its agent's session.
 */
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
      : transcriptContextFromItems(thread, label, await readHistory(thread, budget), budget)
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

/**
 * Reads the user's first request, and as many of the newest items as fit into the budget. Asks the host,
 * because this window may not have loaded them.
 */
async function readHistory(thread: Thread, budget: number): Promise<RuntimeItem[]> {
  const newestFirst: HostRuntimeItem[] = []
  let left = budget
  for await (const item of itemsNewestFirst(thread, { compactDetails: true })) {
    newestFirst.push(item)
    const entry = item.parentItemId ? undefined : transcriptEntryForItem(item as RuntimeItem)
    if (entry?.tier === 'conversation') left -= entry.text.length
    if (left >= 0) continue
    const request = await readFirstRequest(thread)
    if (request && !newestFirst.some(({ id }) => id === request.id)) newestFirst.push(request)
    break
  }
  return newestFirst.reverse() as RuntimeItem[]
}
