import { shownAnswersText } from '../../renderer/contracts/helpers/shownAnswersText.ts'
import {
  textMatchOffsets,
  withoutMarkup,
  withoutUsersMarkup,
} from '../../renderer/contracts/helpers/textMatches.ts'
import type { HistoryMatches } from '../../renderer/contracts/records/threads/historyPages.ts'
import type { MessageContentPart } from '../../renderer/contracts/records/threads/promptSegment.ts'
import type { PlacedItem } from './itemStore.ts'
import { messageText } from './messageText.ts'

/** What a client's own search would find if it had these messages. Those within a sub-agent's run stand elsewhere. */
export function findInMessages(
  messages: readonly PlacedItem[],
  query: string,
  caseSensitive: boolean,
): HistoryMatches['matches'] {
  return messages
    .filter(({ item }) => !item.parentItemId)
    .toSorted((one, other) => one.position - other.position)
    .flatMap(({ item }) => {
      const text =
        item.type === 'assistant_message'
          ? withoutMarkup(item.streams.assistant_text ?? '')
          : item.type === 'question_answer'
            ? withoutMarkup(shownAnswersText(item.payload))
            : withoutUsersMarkup(messageText(item.payload.content as MessageContentPart[] | undefined))
      const count = textMatchOffsets(text, query, caseSensitive).length
      return count > 0 ? [{ itemId: item.id, count }] : []
    })
}
