export type Fence = { marker: string; length: number; info: string }

/** Returns the lines with their line breaks, so that they can be joined again. */
export const linesOf = (text: string): string[] => text.match(/[^\r\n]*(?:\r\n?|\n)|[^\r\n]+/g) ?? []

export function readFence(line: string): Fence | undefined {
  const [, run, info = ''] = /^ {0,3}(`{3,}|~{3,})([^\r\n]*)/.exec(line) ?? []
  if (!run || (run[0] === '`' && info.includes('`'))) return undefined
  return { marker: run[0]!, length: run.length, info: info.trim() }
}

export function closesFence(line: string, open: Fence): boolean {
  const fence = readFence(line)
  return fence?.marker === open.marker && fence.length >= open.length && fence.info === ''
}

/** Matches the marks and indentation before the text of a list item or a quote. */
const PLACE = /^(?:[ \t]+|>|(?:[-*+]|\d{1,9}[.)])[ \t])*/

/** Rewrites the text outside of fenced code blocks. Also recognizes fenced blocks inside lists and quotes. */
export function mapOutsideFences(text: string, rewrite: (lines: string[]) => string): string {
  let result = ''
  let prose: string[] = []
  let open: Fence | undefined
  let depth = 0
  for (const line of linesOf(text)) {
    if (open) {
      const inner = line.replace(/^[ \t>]+/, (lead) => lead.slice(depth))
      if (closesFence(inner, open)) open = undefined
      result += line
    } else if ((open = readFence(line.replace(PLACE, '')))) {
      depth = PLACE.exec(line)![0].length
      result += rewrite(prose) + line
      prose = []
    } else {
      prose.push(line)
    }
  }
  return result + rewrite(prose)
}
