/*
 * Checks the number of matches in items whose shown text is put together from their payload.
 */
import { expect, it } from 'vitest'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { findConversationMatches } from './findConversationMatches.ts'

// "hall" occurs once each in the header, the question, the selected label and the custom answer,
// which makes 4. "bake" occurs in both steps of the plan, which makes 2.
it.each([
  [
    'the answers to questions',
    'question_answer',
    {
      questions: [
        {
          header: 'Halls',
          question: 'Which **halls**?',
          selected: [{ label: 'Hall 1' }],
          customAnswer: 'A hall',
        },
      ],
    },
    'hall',
    4,
  ],
  [
    'a proposed plan',
    'tool_call',
    { name: 'ExitPlanMode', args: { plan: '1. Bake\n2. **Bake** again' } },
    'bake',
    2,
  ],
])('finds text in %s', (_name, type, payload, query, count) => {
  // The cast allows an item with only a few fields.
  const item = { id: 'a', type, state: 'completed', streams: {}, payload } as unknown as RuntimeItem
  const entries = [{ kind: 'item', id: 'a' } as const]
  expect(findConversationMatches(entries, { a: item }, query, false)).toHaveLength(count)
})
