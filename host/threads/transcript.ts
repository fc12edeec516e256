import { proposedPlan } from '../../renderer/contracts/helpers/proposedPlan.ts'
import { questionAnswersText } from '../../renderer/contracts/helpers/questionAnswersText.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { Histories } from '../history/histories.ts'
import { messageText } from '../history/messageText.ts'

const MAX_LENGTH = 60_000
/** Of one message. A log that the user pasted would else keep out all that was said before it. */
const MAX_MESSAGE_LENGTH = 20_000

/**
 * What was said in a thread, for an agent that was not there: the first message, which mostly holds the task and its rules,
 * and the newest ones. The message that the agent is about to get may stand there already.
 */
export function transcriptOf({ items }: Histories, threadId: string, exceptItemId?: string): string {
  const first = items.firstRequest(threadId)
  const request = first && first.id !== exceptItemId ? withoutMiddle(itemText(first) ?? '') : ''
  const said: string[] = []
  let length = request.length
  for (const { item } of items.backwards(threadId)) {
    // What an agent and its helpers tell each other was not said to the user.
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
  return `User: ${messageText(content.map(withPath))}`
}

/** By its name alone, no agent finds a file that lies outside of the project. */
function withPath(part: MessageContentPart): MessageContentPart {
  const isAttached = part.kind === 'image' || (part.kind === 'file' && part.source === 'attachment')
  return isAttached && part.path ? { kind: 'text', text: `@${part.path}\n` } : part
}

function withoutMiddle(text: string): string {
  if (text.length <= MAX_MESSAGE_LENGTH) return text
  const half = MAX_MESSAGE_LENGTH / 2
  return `${text.slice(0, half)}\n[...]\n${text.slice(-half)}`
}
