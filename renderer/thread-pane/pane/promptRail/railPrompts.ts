import type { ThreadPromptIndex } from '../../../contracts/records/threads/historyPages.ts'
import { clamp } from '../../../frame/util/clamp.ts'
import { ownWords } from '../../../timeline/rows/userMessage/ownWords.ts'

export const WINDOW_TICKS = 24

export type RailPrompt = {
  id: string
  /** Index of the prompt in the loaded timeline, or null while that part of the history isn't loaded. */
  loadedIndex: number | null
  text: string
}

/**
 * Returns all prompts of a thread: first those whose part of the history isn't loaded yet, which only the
 * host's index of prompts contains, then the loaded ones.
 */
export function buildRailPrompts(
  index: ThreadPromptIndex | null | undefined,
  loaded: readonly { id: string; loadedIndex: number }[],
): RailPrompt[] {
  const known = new Map(index?.prompts.map((prompt) => [prompt.itemId, prompt]))
  const loadedFrom = loaded.map(({ id }) => known.get(id)).find(Boolean)?.position ?? Infinity
  const earlier = [...known.values()].filter(({ position }) => position < loadedFrom)
  return [
    ...earlier.map(({ itemId, text }) => ({ id: itemId, loadedIndex: null, text })),
    ...loaded.map((prompt) => ({ ...prompt, text: known.get(prompt.id)?.text ?? '' })),
  ]
}

/** Index of the prompt whose turn an entry belongs to, or -1 before the first prompt. */
export function promptPositionAt(prompts: readonly RailPrompt[], entryIndex: number): number {
  return prompts.findLastIndex(({ loadedIndex }) => (loadedIndex ?? -1) <= entryIndex)
}

/** Returns the range of prompts to show around a centre. `end` is exclusive. */
export function railWindow(count: number, centre: number): { start: number; end: number } {
  const start = clamp(centre - WINDOW_TICKS / 2, { min: 0, max: Math.max(0, count - WINDOW_TICKS) })
  return { start, end: Math.min(count, start + WINDOW_TICKS) }
}

export function previewOf(text: string): string {
  return ownWords(text).slice(0, 400).replace(/\s+/g, ' ').trim()
}
