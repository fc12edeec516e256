import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { Histories } from '../history/histories.ts'
import { messageText } from '../history/messageText.ts'

const MAX_LENGTH = 60_000
/** Of one message. A log that the user pasted would else keep out all that was said before it. */
const MAX_MESSAGE_LENGTH = 20_000

/**
 * What was said in a thread, newest part first to be kept, for an agent that was not there. The message that it is about
 * to get may stand there already.
 */
export function transcriptOf({ items }: Histories, threadId: string, exceptItemId?: string): string {
  const said: string[] = []
  let length = 0
  for (const { item } of items.backwards(threadId)) {
    if (item.id === exceptItemId) continue
    const text =
      item.type === 'user_message'
        ? `User: ${messageText(item.payload.content as MessageContentPart[] | undefined)}`
        : item.type === 'assistant_message'
          ? `Agent: ${item.streams.assistant_text ?? ''}`
          : undefined
    if (!text) continue
    const kept = withoutMiddle(text)
    length += kept.length
    if (length > MAX_LENGTH) break
    said.push(kept)
  }
  return said.reverse().join('\n\n')
}

function withoutMiddle(text: string): string {
  if (text.length <= MAX_MESSAGE_LENGTH) return text
  const half = MAX_MESSAGE_LENGTH / 2
  return `${text.slice(0, half)}\n[...]\n${text.slice(-half)}`
}
