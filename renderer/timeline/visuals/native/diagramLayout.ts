/**
 * Computes where the boxes and arrows of a diagram go, without drawing them. `layerDiagramNodes`
 * gives each node a layer, and `layOutDiagram` turns the layer into a distance along the diagram's
 * direction and the place among the layer's nodes into a distance across it. Text is wrapped
 * first, because the node with the most lines sets the height that all boxes share. Laying out
 * needs at least one node and a graph that can be layered.
 */
type Graph = {
  direction?: 'horizontal' | 'vertical'
  nodes: readonly { id: string; label: string; detail?: string }[]
  edges: readonly { from: string; to: string }[]
}

export const NODE_WIDTH = 240
export const LINE_HEIGHT = 17
const MARGIN = 16
const LAYER_GAP = 80
const NODE_GAP = 24

/**
 * Puts each node in a layer after all nodes that lead to it. Returns undefined if edges form a cycle or refer
 * to no node.
 */
export function layerDiagramNodes({ nodes, edges }: Graph): Map<string, number> | undefined {
  const layers = new Map<string, number>()
  for (let layer = 0; layers.size < nodes.length; layer++) {
    // Layers are set after the whole filter has run, so a node freed in this round waits for the
    // next. Edges from a to b, b to c and a to c give the layers 0, 1 and 2.
    const free = nodes.filter(
      ({ id }) => !layers.has(id) && edges.every(({ from, to }) => to !== id || layers.has(from)),
    )
    if (free.length === 0) return undefined
    for (const { id } of free) layers.set(id, layer)
  }
  // An unknown `from` has already blocked its target above, but an unknown `to` blocks nothing and
  // is found only here.
  return edges.every(({ to }) => layers.has(to)) ? layers : undefined
}

export function layOutDiagram(graph: Graph) {
  const layers = layerDiagramNodes(graph)!
  const isHorizontal = graph.direction === 'horizontal'
  const lines = graph.nodes.map(({ label, detail = '' }) => ({
    label: wrapText(label, 28),
    detail: wrapText(detail, 31),
  }))
  const nodeHeight =
    28 + LINE_HEIGHT * Math.max(...lines.map(({ label, detail }) => label.length + detail.length))
  const layerStep = (isHorizontal ? NODE_WIDTH : nodeHeight) + LAYER_GAP
  const nodeStep = (isHorizontal ? nodeHeight : NODE_WIDTH) + NODE_GAP
  const peersOf = (id: string) =>
    graph.nodes.map((node) => node.id).filter((other) => layers.get(other) === layers.get(id))
  const widest = Math.max(...graph.nodes.map(({ id }) => peersOf(id).length))
  // Lets the code below think in layers and places, and swaps the axes for a vertical diagram.
  const turned = (along: number, across: number) =>
    isHorizontal ? { x: along, y: across } : { x: across, y: along }

  const boxes = new Map(
    graph.nodes.map(({ id }, index) => {
      const peers = peersOf(id)
      // Centers a smaller layer: if the widest has three nodes, a single node gets place 1, and
      // two get 0.5 and 1.5.
      const place = peers.indexOf(id) + (widest - peers.length) / 2
      return [
        id,
        { ...turned(MARGIN + layers.get(id)! * layerStep, MARGIN + place * nodeStep), ...lines[index]! },
      ]
    }),
  )
  // The steps include a gap after the last box, which is taken off again. Two horizontal layers
  // are 32 + 2 * 320 - 80 = 592 wide.
  const size = turned(
    2 * MARGIN + (Math.max(...layers.values()) + 1) * layerStep - LAYER_GAP,
    2 * MARGIN + widest * nodeStep - NODE_GAP,
  )

  /** Connects the sides of two nodes that face each other. Ends two pixels early, for the arrow's tip. */
  function edgeBetween(from: string, to: string) {
    const [source, target] = [boxes.get(from)!, boxes.get(to)!]
    const [x1, y1, x2, y2] = isHorizontal
      ? [source.x + NODE_WIDTH, source.y + nodeHeight / 2, target.x - 2, target.y + nodeHeight / 2]
      : [source.x + NODE_WIDTH / 2, source.y + nodeHeight, target.x + NODE_WIDTH / 2, target.y - 2]
    const [x, y] = [(x1 + x2) / 2, (y1 + y2) / 2]
    const controls = isHorizontal ? `${x} ${y1} ${x} ${y2}` : `${x1} ${y} ${x2} ${y}`
    return { path: `M${x1} ${y1}C${controls} ${x2} ${y2}`, middle: { x, y } }
  }
  return { width: size.x, height: size.y, nodeHeight, boxes, edgeBetween }
}

/** Wraps text between words if it can. East Asian letters and emoji count as two. */
export function wrapText(text: string, width: number): string[] {
  const widthOf = (piece: string) => piece.replace(/[\u{2e80}-\u{10ffff}]/gu, '--').length
  const lines: string[] = []
  for (const word of text.split(/\s+/).filter(Boolean)) {
    // Only a word that can't fit on a line of its own is split, by code points, so that an emoji's
    // surrogate pair stays whole.
    const pieces = widthOf(word) > width ? Array.from(word) : [word]
    for (const [index, piece] of pieces.entries()) {
      // Contains the text "undefined" while there are no lines, so the length check below has to
      // come first. With a width of 5, "ab cd efghij" becomes "ab cd", "efghi" and "j".
      const joined = `${lines.at(-1)}${index === 0 ? ' ' : ''}${piece}`
      if (lines.length > 0 && widthOf(joined) <= width) lines[lines.length - 1] = joined
      else lines.push(piece)
    }
  }
  return lines
}
