import { proposedPlan } from '../../renderer/contracts/helpers/proposedPlan.ts'
import { questionAnswersText } from '../../renderer/contracts/helpers/questionAnswersText.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Histories } from '../history/histories.ts'
import { messageText } from '../history/messageText.ts'

const MAX_LENGTH = 60_000
/**
 * The limit for a single message in a transcript. Otherwise, a log that the user has pasted would leave no
 * room for the messages before it.
 */
const MAX_MESSAGE_LENGTH = 20_000

/**
 * Returns a conversation as text, for an agent that doesn't know it: the first message, which usually has
 * the task and its rules, and the latest ones. `exceptItemId`: the message that the agent is about to get,
 * which may already be in the history.
 */
export function transcriptOf({ items }: Histories, threadId: string, exceptItemId?: string): string {
  const first = items.firstRequest(threadId)
  const request = first && first.id !== exceptItemId ? withoutMiddle(itemText(first) ?? '') : ''
  const said: string[] = []
  let length = request.length
  for (const { item } of items.backwards(threadId)) {
    // Messages between an agent and its sub-agents aren't part of the conversation with the user.
    if (item.id === exceptItemId || item.parentItemId) continue
    const text = itemText(item)
    if (!text) continue
    const kept = withoutMiddle(text)
    if (item.id !== first?.id) length += kept.length
    if (length > MAX_LENGTH) {
      said.push('[earlier messages left out]', request)
      break
    }
    said.push(kept)
  }
  return said.filter(Boolean).reverse().join('\n\n')
}

function itemText({ type, payload, streams }: HostRuntimeItem): string | undefined {
  if (type === 'question_answer') return questionAnswersText(payload)
  const plan = proposedPlan(payload)
  if (plan) return `Agent's plan${payload.wasCancelled ? ', which the user did not accept' : ''}: ${plan}`
  if (type === 'assistant_message') return `Agent: ${streams.assistant_text ?? ''}`
  if (type !== 'user_message') return undefined
  const content = (payload.content ?? []) as MessageContentPart[]
  // The user may have stopped this message, so the agent must not take it for a request.
  const wasStopped = payload.isUnsent || payload.isOnlyContext
  const note = wasStopped ? ', in a message that was stopped or failed before any agent read it' : ''
  return `User${note}: ${messageText(content.map(withPath))}`
}

/** Replaces an attachment with its path, as the agent can't find a file outside of the project by name. */
function withPath(part: MessageContentPart): MessageContentPart {
  const isAttached = part.kind === 'image' || (part.kind === 'file' && part.source === 'attachment')
  return isAttached && part.path ? { kind: 'text', text: `@${part.path}\n` } : part
}

function withoutMiddle(text: string): string {
  if (text.length <= MAX_MESSAGE_LENGTH) return text
  const half = MAX_MESSAGE_LENGTH / 2
  return `${text.slice(0, half)}\n[...]\n${text.slice(-half)}`
}
