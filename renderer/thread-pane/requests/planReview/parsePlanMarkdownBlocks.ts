export type PlanBlock =
  | { kind: 'blank' | 'rule' }
  | { kind: 'fence' | 'code' | 'quote' | 'text'; text: string }
  | { kind: 'heading'; level: number; text: string }
  | { kind: 'list'; marker: string; indent: number; text: string }

/** Returns one block per line. Comments refer to lines, so Markdown paragraphs must not join them. */
export function parsePlanMarkdownBlocks(lines: readonly string[]): PlanBlock[] {
  let openFence: string | undefined
  return lines.map((line) => {
    const fence = /^\s*(`{3,}|~{3,})/.exec(line)?.[1]
    if (openFence && !fence?.startsWith(openFence)) return { kind: 'code', text: line }
    if (!fence) return parseLine(line)
    openFence = openFence ? undefined : fence
    return { kind: 'fence', text: line.trim() }
  })
}

function parseLine(line: string): PlanBlock {
  if (line.trim() === '') return { kind: 'blank' }
  const [, hashes, title = ''] = /^ {0,3}(#{1,6})\s+(.*)$/.exec(line) ?? []
  if (hashes) return { kind: 'heading', level: hashes.length, text: title }
  if (/^([-*_])\1{2,}$/.test(line.replace(/\s/g, ''))) return { kind: 'rule' }
  const [, space = '', marker, text = ''] = /^(\s*)([-*+]|\d+[.)])\s+(.*)$/.exec(line) ?? []
  if (marker) {
    const indent = Math.min(4, Math.floor(space.replaceAll('\t', '  ').length / 2))
    return { kind: 'list', marker: /^\d/.test(marker) ? marker : '•', indent, text }
  }
  const quoted = /^ {0,3}> ?(.*)$/.exec(line)?.[1]
  if (quoted !== undefined) return { kind: 'quote', text: quoted }
  return { kind: line.trimStart().startsWith('|') ? 'code' : 'text', text: line }
}
