export type Fence = { marker: string; length: number; info: string }

/** Each with its line break, so that they join to the text again. */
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

/** Rewrites the stretches between fenced blocks. */
export function mapOutsideFences(text: string, rewrite: (lines: string[]) => string): string {
  let result = ''
  let prose: string[] = []
  let open: Fence | undefined
  for (const line of linesOf(text)) {
    if (open) {
      if (closesFence(line, open)) open = undefined
      result += line
    } else if ((open = readFence(line))) {
      result += rewrite(prose) + line
      prose = []
    } else {
      prose.push(line)
    }
  }
  return result + rewrite(prose)
}
