/** A node of the browser's accessibility tree: what a page is to those who don't see it. */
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

/** They only carry others. */
const BARE = new Set(
  'none generic presentation InlineTextBox LineBreak ListMarker LabelText MenuListPopup RootWebArea'.split(
    ' ',
  ),
)
/** How the browser tells a password. Not even its length concerns anybody. */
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

/** A document, and those in its frames by the element that holds them. */
export type OutlinedFrame = { nodes: readonly OutlineNode[]; inner: ReadonlyMap<number, OutlinedFrame> }

/** A page as lines of text, each element with the number by which it can be used. */
export function outlinePage({ nodes, inner }: OutlinedFrame, rootElement?: number): OutlineLine[] {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]))
  const lines: OutlineLine[] = []

  function add(node: OutlineNode, depth: number, parentText: string) {
    const role = node.role?.value ?? ''
    const name = (node.name?.value ?? '').replaceAll(/\s+/g, ' ').trim().slice(0, MOST_LETTERS)
    const isBare = node.ignored || BARE.has(role)
    const isText = role === 'StaticText'
    const frame = inner.get(node.backendDOMNodeId ?? -1)
    // An element is often called by the text in it, and a field holds it.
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
    // What it holds says all that its parts do.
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

/** Cut where it gets too long for a conversation, and says so. */
export function printOutline(lines: readonly OutlineLine[], mostLetters: number): string {
  let length = 0
  const shown = lines.filter(({ depth, text }) => (length += depth * 2 + text.length + 1) <= mostLetters)
  const rest = lines.length - shown.length
  return [
    ...shown.map(({ depth, text }) => '  '.repeat(depth) + text),
    ...(rest > 0 ? [`(${rest} more lines: use find, or snapshot with an element)`] : []),
  ].join('\n')
}
