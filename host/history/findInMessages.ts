import { shownAnswersText } from '../../renderer/contracts/helpers/shownAnswersText.ts'
import { proposedPlan } from '../../renderer/contracts/helpers/proposedPlan.ts'
import {
  textMatchOffsets,
  withoutMarkup,
  withoutUsersMarkup,
} from '../../renderer/contracts/helpers/textMatches.ts'
import type { HistoryMatches } from '../../renderer/contracts/records/threads/historyPages.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { HostRuntimeItem } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import type { PlacedItem } from './itemStore.ts'
import { messageText } from './messageText.ts'

/**
 * Returns the messages that a search in the client would find if it had loaded them. Leaves out messages
 * inside a sub-agent's run, which are shown elsewhere.
 */
export function findInMessages(
  messages: readonly PlacedItem[],
  query: string,
  caseSensitive: boolean,
): HistoryMatches['matches'] {
  return messages
    .filter(({ item }) => !item.parentItemId)
    .toSorted((one, other) => one.position - other.position)
    .flatMap(({ item }) => {
      const count = textMatchOffsets(shownText(item), query, caseSensitive).length
      return count > 0 ? [{ itemId: item.id, count }] : []
    })
}

function shownText({ type, payload, streams }: HostRuntimeItem): string {
  if (type === 'assistant_message') return withoutMarkup(streams.assistant_text ?? '')
  if (type === 'question_answer') return withoutMarkup(shownAnswersText(payload))
  if (type === 'tool_call') return withoutMarkup(proposedPlan(payload) ?? '')
  return withoutUsersMarkup(messageText(payload.content as MessageContentPart[] | undefined))
}
