/*
 * Runs `highlightLines` in a worker and answers each request under its `id`, without `lines` if
 * highlighting failed.
 */
import type { HighlightAnswer, HighlightRequest } from './highlightCode.ts'
import { highlightLines } from './highlightLines.ts'

addEventListener('message', ({ data: { id, text, language } }: MessageEvent<HighlightRequest>) => {
  highlightLines(text, language).then(
    (lines) => postMessage({ id, lines } satisfies HighlightAnswer),
    () => postMessage({ id } satisfies HighlightAnswer),
  )
})
