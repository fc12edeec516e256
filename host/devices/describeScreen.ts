/*
 * Walks the XML of a screen dump once and writes a line for each node that has text or a notable
 * state. Nodes without either are skipped, but their children still appear, indented below the
 * nearest ancestor that was written.
 */
import { Parser } from 'htmlparser2'

/**
 * Converts the device's description of its screen into an outline for people and agents. With `withPlaces`,
 * each line ends with the element's centre, as fractions of the screen's width and height.
 */
export function describeScreen(xml: string, withPlaces = false): string {
  let screen: Box | undefined
  const lines: string[] = []
  const shown: boolean[] = []
  const parser = new Parser(
    {
      onopentag(name, node) {
        const words = [node.text, node['content-desc']].filter(Boolean)
        const states = ['clickable', 'checked', 'selected', 'focused'].filter(
          (state) => node[state] === 'true',
        )
        const box = readBox(node.bounds)
        // The first element with readable bounds is the outermost one, so it serves as the
        // screen's size for all later places.
        screen ??= box
        const isShown = name === 'node' && (words.length > 0 || states.length > 0)
        if (isShown) {
          const kind = node.class?.split('.').at(-1) ?? ''
          const told = words.map((word) => JSON.stringify(word)).join(' ')
          const marks = states.length > 0 ? ` (${states.join(', ')})` : ''
          const place = withPlaces && box && screen ? ` at ${placeOf(box, screen)}` : ''
          const indent = '  '.repeat(shown.filter(Boolean).length)
          lines.push(`${indent}${kind}${told && ` ${told}`}${marks}${place}`)
        }
        // Skipped tags are pushed too, because each closing tag pops one entry.
        shown.push(isShown)
      },
      onclosetag: () => void shown.pop(),
    },
    { xmlMode: true },
  )
  // `uiautomator` prints a status message after the XML, which is cut off here.
  parser.end(xml.slice(0, xml.lastIndexOf('>') + 1))
  return lines.join('\n')
}

type Box = { left: number; top: number; right: number; bottom: number }

function readBox(bounds = ''): Box | undefined {
  const [left, top, right, bottom] = (bounds.match(/-?\d+/g) ?? []).map(Number)
  return bottom === undefined ? undefined : { left: left!, top: top!, right: right!, bottom }
}

/**
 * On a screen of 1080 by 2400, bounds of `[100,200][300,400]` have their centre at 200, 300 and
 * give `0.185 0.125`.
 */
function placeOf({ left, top, right, bottom }: Box, screen: Box): string {
  const share = (start: number, end: number, length: number) => ((start + end) / 2 / length).toFixed(3)
  return `${share(left, right, screen.right)} ${share(top, bottom, screen.bottom)}`
}
