import { plainWords } from './plainWords.ts'

const MAX_TITLE_LENGTH = 60

/** Returns a short title from the first words of a prompt, or an empty text if it has none. */
export function makeThreadTitle(prompt: string): string {
  const { prose, code } = splitLines(prompt)
  const firstLine = [...prose, ...code].find((line) => /[\p{L}\p{N}]/u.test(line)) ?? ''
  const text = plainWords(firstLine.replace(/^(?:\s|#+ |>|[*+-] )+/, ''))
    .replace(/\s+/g, ' ')
    .trim()
  if (text.length <= MAX_TITLE_LENGTH) return text
  const cut = text.slice(0, MAX_TITLE_LENGTH)
  const lastSpace = cut.lastIndexOf(' ')
  const words =
    lastSpace > MAX_TITLE_LENGTH / 2 ? cut.slice(0, lastSpace) : cut.replace(/[\uD800-\uDBFF]$/, '')
  return `${words.replace(/[\s,;:.]+$/, '')}…`
}

/** Separates a prompt's code blocks, without their fences, from its prose. Prose makes a better title. */
function splitLines(prompt: string): { prose: string[]; code: string[] } {
  const lines = { prose: [] as string[], code: [] as string[] }
  let fence: string | undefined
  for (const line of prompt.split('\n')) {
    const mark = /^\s*(`{3,}|~{3,})([^`]*)$/.exec(line)
    if (fence === undefined && mark) fence = mark[1]
    else if (fence !== undefined && mark?.[1]!.startsWith(fence) && !mark[2]!.trim()) fence = undefined
    else lines[fence === undefined ? 'prose' : 'code'].push(line)
  }
  return lines
}
