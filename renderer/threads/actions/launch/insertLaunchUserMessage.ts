import type { PromptSegment } from '../../../contracts/records/threads/promptSegment.ts'
import type { Thread } from '../../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { showsUserMessage } from '../input/shownMessages.ts'
import { insertItem, newUserMessageId, userMessagePayload } from '../messages/insertUserMessage.ts'
import { insertModelSwitchMarker, type ModelSwitchMarker } from '../messages/modelSwitchMarker.ts'

/**
 * Shows the first message of a session before its agent runs. Returns the message's id, or undefined if
 * there is nothing to show.
 */
export function insertLaunchUserMessage(
  thread: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
): string | undefined {
  return showLaunchMessage(thread, prompt, segments)?.itemId
}

export function showLaunchMessage(
  thread: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
): { itemId: string; marker: ModelSwitchMarker | undefined } | undefined {
  const itemId = newLaunchUserMessageId(thread, prompt, segments)
  if (!itemId) return undefined
  const marker = insertModelSwitchMarker(thread)
  useAppStore.getState().requestChatScrollToPrompt(thread.id)
  insertItem(thread.id, itemId, 'user_message', userMessagePayload(thread, prompt, segments))
  return { itemId, marker }
}

/** Undefined if the agent resumes a session, because that has no first message. */
export function newLaunchUserMessageId(
  thread: Thread,
  prompt: string,
  segments?: readonly PromptSegment[],
): string | undefined {
  return !thread.sessionRef && showsUserMessage(thread, prompt, segments) ? newUserMessageId() : undefined
}
