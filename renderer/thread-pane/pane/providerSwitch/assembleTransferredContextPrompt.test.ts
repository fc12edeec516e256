import { expect, it } from 'vitest'
import { assembleTransferredContextPrompt } from './assembleTransferredContextPrompt.ts'

it.each([
  [50_000, [50_000]],
  [50_001, [24_983, 24_984]],
])('sends %i characters that could not be saved as text, cut in the middle', async (length, kept) => {
  const { prompt } = await assembleTransferredContextPrompt({
    threadId: 'thread',
    prompt: 'Go on',
    segments: undefined,
    extractedContext: { summary: '#'.repeat(length) },
    saveContext: () => Promise.reject(new Error('disk full')),
  })
  expect(prompt.match(/#+/g)?.map((run) => run.length)).toEqual(kept)
  expect(prompt).toMatch(/\n\nGo on$/)
})
