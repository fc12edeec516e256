/*
 * Checks that readVerdict finds a verdict in a wordy answer, and gives each kind of bad answer its
 * own error.
 */
import { expect, it } from 'vitest'
import { readVerdict } from './judgeQuestion.ts'

/** The second candidate has dropped out, so its number is missing. */
const solutions = [
  { number: 1, threadId: 'a', text: '' },
  { number: 3, threadId: 'c', text: '' },
]

// The winner is given as the string "3", which must still match the number 3. No solution has the
// number 2, so its assessment disappears.
it('finds the verdict within a longer answer, and ignores assessments of unknown candidates', () => {
  const assessments = [3, 2].map((solution) => ({ solution, rationale: `On ${solution}` }))
  const answer = `Sure:\n\`\`\`json\n${JSON.stringify({ winner: '3', rationale: 'Uses {braces}', assessments })}\n\`\`\``
  expect(readVerdict(answer, solutions)).toEqual({
    winnerThreadId: 'c',
    rationale: 'Uses {braces}',
    assessments: [{ threadId: 'c', rationale: 'On 3' }],
  })
})

// The rows follow the order of the checks in readVerdict: each answer passes the earlier ones and
// fails at the next.
it.each([
  ['', /didn't answer/],
  ['The first one.', /can't be read/],
  ['{"winner": 1}', /incomplete/],
  ['{"winner": 2, "rationale": "Best"}', /doesn't exist/],
  ['{"winner": 1, "rationale": " "}', /no reason/],
])("refuses the judge's answer %j with the error $1", (answer, message) => {
  expect(() => readVerdict(answer, solutions)).toThrow(message)
})
