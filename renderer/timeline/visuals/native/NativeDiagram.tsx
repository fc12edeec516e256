/*
 * Draws a diagram block as an SVG image with arrows between boxes. `layOutDiagram` decides the
 * sizes and positions, and the component only places text, shapes and colors on them. Edges are
 * drawn before nodes, so a box covers any line that runs beneath it. Since the drawing is exposed
 * as a single image, `describe` puts its content into words for screen readers.
 */
import { useId, useMemo } from 'react'
import { t } from '../../../frame/text/t.ts'
import { layOutDiagram, LINE_HEIGHT, NODE_WIDTH, wrapText } from './diagramLayout.ts'
import type { BlockOf } from './nativeVisualSpec.ts'

/** A diagram isn't made smaller than this, because its text would be unreadable. It scrolls instead. */
const SMALLEST_SCALE = 0.75

/**
 * Colors for the outline and the dot of a node. A node without a tone counts as neutral, which
 * also gets a fainter outline.
 */
const TONES = {
  neutral: 'var(--muted)',
  accent: 'var(--visual-accent)',
  success: 'var(--success)',
  warning: 'var(--warning)',
  danger: 'var(--danger)',
}

export function NativeDiagram({ block }: { block: BlockOf<'diagram'> }) {
  // References to a marker are resolved in the whole document, so each diagram needs an id of its
  // own for its arrowhead.
  const arrowId = useId()
  // The layout depends on nothing but the block, so it is kept until a different block arrives.
  // One `nodeHeight` applies to each box.
  const { width, height, nodeHeight, boxes, edgeBetween } = useMemo(() => layOutDiagram(block), [block])
  const isHorizontal = block.direction === 'horizontal'
  return (
    <div tabIndex={0} className="overflow-x-auto -outline-offset-2">
      <svg
        role="img"
        aria-label={block.title ?? t('Diagram')}
        viewBox={`0 0 ${width} ${height}`}
        className="mx-auto block w-full"
        style={{ maxWidth: width, minWidth: width * SMALLEST_SCALE }}
      >
        <desc>{describe(block)}</desc>
        <marker
          id={arrowId}
          viewBox="0 0 8 8"
          refX={7}
          refY={4}
          markerWidth={6}
          markerHeight={6}
          orient="auto"
        >
          <path d="M0 0L8 4L0 8z" className="fill-muted" />
        </marker>
        {block.edges.map(({ from, to, label = '' }) => {
          // Both ends must be ids that the layout knows. The pair also serves as the key, which is
          // unique as long as no two edges run from the same node to the same other node.
          const { path, middle } = edgeBetween(from, to)
          // Only the first wrapped line is drawn, with an ellipsis if there is a second one. The
          // title element of the edge keeps the full label. Horizontal diagrams wrap earlier and
          // center the label above the middle of the edge, while vertical ones put it to the right
          // of the line.
          const [line, more] = wrapText(label, isHorizontal ? 10 : 18)
          return (
            <g key={`${from}:${to}`} data-native-edge={`${from}:${to}`}>
              <title>{label}</title>
              <path
                d={path}
                fill="none"
                strokeWidth={1.5}
                opacity={0.55}
                markerEnd={`url(#${arrowId})`}
                className="stroke-muted"
              />
              <text
                x={middle.x + (isHorizontal ? 0 : 6)}
                y={middle.y - 5}
                textAnchor={isHorizontal ? 'middle' : 'start'}
                fontSize={12}
                strokeWidth={4}
                paintOrder="stroke"
                className="fill-muted stroke-content"
              >
                {more ? `${line}…` : line}
              </text>
            </g>
          )
        })}
        {block.nodes.map(({ id, label, detail, tone = 'neutral' }) => {
          const box = boxes.get(id)!
          // Label lines come first. The text below relies on this order when it styles the lines
          // before `box.label.length` as the label and the rest as detail.
          const lines = [...box.label, ...box.detail]
          // Baseline of the first line, chosen so that the lines are centered as a block. For
          // example, 3 lines of 16 in a box of 80 would start at (80 - 48) / 2 + 13 = 29 and go on
          // at 45 and 61.
          const top = (nodeHeight - lines.length * LINE_HEIGHT) / 2 + 13
          return (
            <g key={id} data-native-node={id} transform={`translate(${box.x} ${box.y})`}>
              <title>{detail ? `${label}: ${detail}` : label}</title>
              <rect
                width={NODE_WIDTH}
                height={nodeHeight}
                rx={10}
                stroke={TONES[tone]}
                strokeOpacity={tone === 'neutral' ? 0.35 : 0.8}
                className="fill-surface"
              />
              <circle cx={18} cy={top - 4.5} r={3} fill={TONES[tone]} />
              {lines.map((line, index) => (
                <text
                  key={index}
                  x={30}
                  y={top + index * LINE_HEIGHT}
                  className={
                    index < box.label.length
                      ? 'fill-foreground text-[13px] font-medium'
                      : 'fill-muted text-[12px]'
                  }
                >
                  {line}
                </text>
              ))}
            </g>
          )
        })}
      </svg>
    </div>
  )
}

/**
 * Lists the nodes first and then the edges. Nodes A (detail x) and B with an edge labeled "sends"
 * give "A: x. B. A to B: sends". Absent details and labels are dropped along with their colon.
 * Each edge must name existing nodes, or looking up the label throws.
 */
function describe({ nodes, edges }: BlockOf<'diagram'>): string {
  const labelOf = (id: string) => nodes.find((node) => node.id === id)!.label
  return [
    ...nodes.map(({ label, detail }) => [label, detail]),
    ...edges.map(({ from, to, label }) => [
      t('{from} to {to}', { from: labelOf(from), to: labelOf(to) }),
      label,
    ]),
  ]
    .map((parts) => parts.filter(Boolean).join(': '))
    .join('. ')
}
