/** A node of the browser's accessibility tree, which describes a page to screen readers. */
export type OutlineNode = {
  nodeId: string
  ignored: boolean
  role?: { value?: string }
  name?: { value?: string }
  value?: { value?: unknown }
  properties?: { name: string; value: { value?: unknown } }[]
  childIds?: string[]
  backendDOMNodeId?: number
}

export type OutlineLine = { depth: number; role: string; name: string; text: string; element?: number }

/** Accessibility roles that have no meaning for a reader. Only the children of such elements are printed. */
const BARE = new Set(
  'none generic presentation InlineTextBox LineBreak ListMarker LabelText MenuListPopup RootWebArea'.split(
    ' ',
  ),
)
/**
 * Password fields report their value as dots. These are left out, because even the length must stay secret.
 */
const SECRET = /^•+$/
const STATES = new Set([
  'checked',
  'disabled',
  'expanded',
  'invalid',
  'level',
  'pressed',
  'required',
  'selected',
])
const MOST_LETTERS = 500

/**
 * The document of a page. `inner` contains the documents of its frames, keyed by the id of the frame's
 * element.
 */
export type OutlinedFrame = { nodes: readonly OutlineNode[]; inner: ReadonlyMap<number, OutlinedFrame> }

/** Turns a page into lines of text. Each element has a number by which the agent can refer to it. */
export function outlinePage({ nodes, inner }: OutlinedFrame, rootElement?: number): OutlineLine[] {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  const lines: OutlineLine[] = []

  function add(node: OutlineNode, depth: number, parentText: string) {
    const role = node.role?.value ?? ''
    const name = (node.name?.value ?? '').replaceAll(/\s+/g, ' ').trim().slice(0, MOST_LETTERS)
    const isBare = node.ignored || BARE.has(role)
    const isText = role === 'StaticText'
    const frame = inner.get(node.backendDOMNodeId ?? -1)
    // Skip text that repeats the name of its element or the value of its field.
    if (!isBare && !(isText && (!name || SECRET.test(name) || parentText.includes(name)))) {
      const { text, ...rest } = describe(node, name, isText)
      const isClosed = role === 'Iframe' && !frame
      lines.push({
        depth,
        role: isText ? 'text' : role,
        name,
        text: isClosed ? `${text} (another site's: look at it with screenshot, and click by x and y)` : text,
        ...rest,
      })
    }
    const deeper = isBare ? depth : depth + 1
    for (const line of frame ? outlinePage(frame) : []) lines.push({ ...line, depth: line.depth + deeper })
    // Leave out the parts of a date field, such as the day, because the field's value already contains them.
    if (role === 'Date') return
    for (const id of node.childIds ?? []) {
      const child = byId.get(id)
      if (child)
        add(child, deeper, isBare ? parentText : `${name} ${JSON.stringify(node.value?.value ?? '')}`)
    }
  }
  const root =
    rootElement === undefined
      ? nodes[0]
      : nodes.find(({ backendDOMNodeId }) => backendDOMNodeId === rootElement)
  if (!root) return [...inner.values()].flatMap((frame) => outlinePage(frame, rootElement))
  add(root, 0, '')
  return lines
}

function describe(
  { role, value, properties = [], backendDOMNodeId }: OutlineNode,
  name: string,
  isText: boolean,
) {
  if (isText) return { text: `text ${JSON.stringify(name)}` }
  const states = properties.flatMap(({ name: state, value: { value: is } }) =>
    !STATES.has(state) || is === false || is === 'false'
      ? []
      : [is === true || is === 'true' ? state : `${state}=${String(is)}`],
  )
  const held = value?.value ?? ''
  const isSecret = typeof held === 'string' && SECRET.test(held)
  const content = held === '' ? [] : [isSecret ? 'filled' : `value=${JSON.stringify(held)}`]
  const text = [
    role?.value,
    ...(name ? [JSON.stringify(name)] : []),
    ...states,
    ...content,
    ...(backendDOMNodeId === undefined ? [] : [`[e${backendDOMNodeId}]`]),
  ].join(' ')
  return { text, ...(backendDOMNodeId !== undefined && { element: backendDOMNodeId }) }
}

/** Prints the outline, cut to `mostLetters`. A last line says how much is missing. */
export function printOutline(lines: readonly OutlineLine[], mostLetters: number): string {
  let length = 0
  const shown = lines.filter(({ depth, text }) => (length += depth * 2 + text.length + 1) <= mostLetters)
  const rest = lines.length - shown.length
  return [
    ...shown.map(({ depth, text }) => '  '.repeat(depth) + text),
    ...(rest > 0 ? [`(${rest} more lines: use find, or snapshot with an element)`] : []),
  ].join('\n')
}
