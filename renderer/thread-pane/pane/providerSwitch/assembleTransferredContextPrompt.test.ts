/*
 * Checks both ways in which `assembleTransferredContextPrompt` passes on a conversation: as text
 * if saving fails, and as an attached file otherwise. Both tests also check that `ownParts` still
 * finds only the user's own words in the result.
 */
import { expect, it } from 'vitest'
import { segmentsToMessageContent } from '../../../runtime/values/segments.ts'
import { ownParts } from '../../../timeline/rows/userMessage/ownWords.ts'
import { previewOf } from '../promptRail/railPrompts.ts'
import { assembleTransferredContextPrompt } from './assembleTransferredContextPrompt.ts'

// One character over the limit already cuts the middle out. The notice takes 33 characters, so
// 24,983 + 33 + 24,984 makes exactly 50,000.
it.each([
  [50_000, [50_000]],
  [50_001, [24_983, 24_984]],
])(
  "if the context can't be saved as a file, puts at most 50,000 of its %i characters into the prompt",
  async (length, kept) => {
    const { prompt, segments } = await assembleTransferredContextPrompt({
      threadId: 'thread',
      prompt: 'Go on',
      segments: undefined,
      extractedContext: {
        summary: '#'.repeat(length),
        sourceProvider: 'practice',
        contentKind: 'transcript',
      },
      // Rejecting forces the fallback to text.
      saveContext: () => Promise.reject(new Error('disk full')),
    })
    // The history consists of `#` only, so each run is one kept piece.
    expect(prompt.match(/#+/g)?.map((run) => run.length)).toEqual(kept)
    expect(prompt).toMatch(/\n\nGo on$/)
    expect(ownParts(segmentsToMessageContent(prompt, segments))).toEqual([{ kind: 'text', text: 'Go on' }])
  },
)

it('tells the next agent whose history the attached file contains', async () => {
  const { prompt, segments } = await assembleTransferredContextPrompt({
    threadId: 'thread',
    prompt: 'Go on',
    segments: undefined,
    extractedContext: { summary: 'So far', sourceProvider: 'practice', contentKind: 'transcript' },
    saveContext: async () => '/context.md',
  })
  expect(prompt).toMatch(/^This task was handed off from a practice session\..*chat history.*\n\nGo on$/)
  // The introduction comes first, so the file is the second segment.
  expect(segments?.[1]).toMatchObject({ kind: 'attachment', path: '/context.md' })
  expect(previewOf(prompt)).toBe('Go on')
  expect(ownParts(segmentsToMessageContent(prompt, segments))).toEqual([{ kind: 'text', text: 'Go on' }])
})
