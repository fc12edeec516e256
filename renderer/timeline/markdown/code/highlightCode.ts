import type { HighlightLanguage } from './languages.ts'

/*
 * Compiling a grammar takes a third of a second, and so does highlighting a long block. So a worker does
 * both.
 */

export type HighlightRequest = { id: number; text: string; language: HighlightLanguage }
export type HighlightAnswer = { id: number; lines?: string[] }
export type Highlighted = { text: string; language: HighlightLanguage; lines: string[] }

const MAX_ENTRIES = 200
const MAX_BYTES = 8 * 1024 * 1024

/** Highlighted blocks, the least recently shown first. */
const cache = new Map<string, Highlighted & { bytes: number }>()
const keyOf = ({ text, language }: Omit<Highlighted, 'lines'>) => `${language}::${text}`

export function cachedHighlight(text: string, language: HighlightLanguage): Highlighted | undefined {
  const key = keyOf({ text, language })
  const entry = cache.get(key)
  if (entry && cache.delete(key)) cache.set(key, entry)
  return entry
}

/**
 * Highlights a code block. Returns undefined on failure. `previous` is the block's last result, which is
 * replaced in the cache, so that a growing block has only one entry there.
 */
export async function highlightCode(
  text: string,
  language: HighlightLanguage,
  previous?: Highlighted,
): Promise<Highlighted | undefined> {
  const lines = await askWorker(text, language)
  if (!lines) return undefined
  if (previous && text.startsWith(previous.text)) cache.delete(keyOf(previous))
  const entry = {
    text,
    language,
    lines,
    bytes: 2 * lines.reduce((sum, line) => sum + line.length, text.length),
  }
  if (entry.bytes <= MAX_BYTES) cache.set(keyOf(entry), entry)
  let bytes = [...cache.values()].reduce((sum, other) => sum + other.bytes, 0)
  for (const [key, oldest] of cache) {
    if (cache.size <= MAX_ENTRIES && bytes <= MAX_BYTES) break
    cache.delete(key)
    bytes -= oldest.bytes
  }
  return entry
}

const waiting = new Map<number, (lines?: string[]) => void>()
let worker: Worker | undefined
let lastId = 0

function askWorker(text: string, language: HighlightLanguage): Promise<string[] | undefined> {
  return new Promise((resolve) => {
    waiting.set(++lastId, resolve)
    worker ??= startWorker()
    worker.postMessage({ id: lastId, text, language } satisfies HighlightRequest)
  })
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlightWorker.ts', import.meta.url), { type: 'module' })
  started.addEventListener('message', ({ data: { id, lines } }: MessageEvent<HighlightAnswer>) => {
    waiting.get(id)?.(lines)
    waiting.delete(id)
  })
  started.addEventListener('error', (event) => {
    event.preventDefault()
    started.terminate()
    worker = undefined
    for (const settle of waiting.values()) settle()
    waiting.clear()
  })
  return started
}
