import { Parser } from 'htmlparser2'

/** Turns the device's own description of its screen into an outline that people and agents can read. */
export function describeScreen(xml: string): string {
  const lines: string[] = []
  const shown: boolean[] = []
  const parser = new Parser(
    {
      onopentag(name, node) {
        const words = [node.text, node['content-desc']].filter(Boolean)
        const states = ['clickable', 'checked', 'selected', 'focused'].filter(
          (state) => node[state] === 'true',
        )
        const isShown = name === 'node' && (words.length > 0 || states.length > 0)
        if (isShown) {
          const kind = node.class?.split('.').at(-1) ?? ''
          const told = words.map((word) => JSON.stringify(word)).join(' ')
          const marks = states.length > 0 ? ` (${states.join(', ')})` : ''
          lines.push(`${'  '.repeat(shown.filter(Boolean).length)}${kind}${told && ` ${told}`}${marks}`)
        }
        shown.push(isShown)
      },
      onclosetag: () => void shown.pop(),
    },
    { xmlMode: true },
  )
  parser.end(xml.slice(0, xml.lastIndexOf('>') + 1))
  return lines.join('\n')
}
