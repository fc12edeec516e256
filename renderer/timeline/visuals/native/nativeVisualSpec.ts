/*
 * Turns the JSON source of a visual into a typed spec, or into a reason for refusing it.
 * `parseNativeVisualSpec` first limits the bytes, then the count, depth and text of the parsed
 * values, then applies the schema of the version, and last checks the limits across blocks. That
 * order matters, because the later steps walk the data recursively and rely on the earlier ones to
 * bound it. The schemas cover what one block can tell, and `keepsSharedLimits` what takes the
 * whole spec, such as whether a formula's input is declared.
 */
import * as z from 'zod'
import { fitsBytes } from '../../../contracts/records/extensions/mcpAppResource.ts'
import { layerDiagramNodes } from './diagramLayout.ts'
import { isOnInputGrid, MAX_FORMULA_DEPTH, OPERATIONS, type Formula } from './formulas.ts'

/*
 * A visual is untrusted JSON from an agent. Everything in it is validated, and all work is limited, before
 * anything is rendered.
 */

const MAX_SOURCE_BYTES = 65_536

/**
 * The pattern refuses a text that is empty or only white space.
 */
const name = (max = 120) => z.string().max(max).regex(/\S/)
const list = <Entry extends z.ZodType>(entry: Entry, min: number, max: number) =>
  z.array(entry).min(min).max(max)
/**
 * Has no slash or space. Keys of stored state join ids with slashes, and the check for repeated
 * edges joins them with a space, so two different pairs can't give the same text.
 */
const id = z.string().regex(/^[A-Za-z][\w-]{0,39}$/)
const number = z.number().min(-1e12).max(1e12)
const isDistinct = (values: string[]) => new Set(values).size === values.length
const hasDistinctIds = (entries: { id: string }[]) => isDistinct(entries.map((entry) => entry.id))
const block = <Type extends string, Shape extends z.ZodRawShape>(type: Type, shape: Shape) =>
  z.strictObject({ type: z.literal(type), title: name(200).optional(), ...shape })

/**
 * Lazy because the schema contains itself, which is also why its type is written out. It sets no
 * depth limit: `fits` bounds the nesting before it runs, and `isSound` afterwards.
 */
const formula: z.ZodType<Formula> = z.lazy(() =>
  z.union([
    number,
    z.strictObject({ input: id }),
    z.strictObject({ op: z.enum(OPERATIONS), args: z.tuple([formula, formula]) }),
  ]),
)
/**
 * `Intl.NumberFormat` throws on a malformed currency code, or on the currency style without a
 * code, so both are refused here.
 */
const format = z
  .union([
    z.strictObject({ style: z.enum(['decimal', 'percent']) }),
    z.strictObject({ style: z.literal('currency'), currency: z.string().regex(/^[A-Z]{3}$/) }),
  ])
  .optional()

/**
 * The default value has to lie on a step counted from `min`: with 0 to 1 in steps of 0.25, 0.5
 * passes and 0.6 doesn't. `min` below `max` also keeps the slider from dividing by zero.
 */
const input = z
  .strictObject({ id, label: name(), min: number, max: number, step: number.positive(), value: number })
  .refine(
    (given) =>
      given.min < given.max &&
      (given.max - given.min) / given.step <= 1e6 &&
      isOnInputGrid(given, given.value),
  )

const chart = block('chart', {
  kind: z.enum(['bar', 'line']),
  labels: list(name(), 1, 100),
  series: list(z.strictObject({ label: name(), values: z.array(formula) }), 1, 4),
  format,
}).refine(({ labels, series }) => series.every(({ values }) => values.length === labels.length))

const table = block('table', {
  columns: list(z.strictObject({ label: name(), format }), 1, 8),
  rows: list(z.array(z.union([z.string().max(512), formula])), 0, 100),
}).refine(({ columns, rows }) => rows.every((row) => row.length === columns.length))

const outputs = block('outputs', {
  items: list(z.strictObject({ label: name(), value: formula, format }), 1, 32),
})

/**
 * Ids must differ because they are part of the key under which a tick is stored. Two items with
 * one id would be ticked together.
 */
const checklist = block('checklist', {
  items: list(z.strictObject({ id, label: name(240), checked: z.boolean().optional() }), 1, 32).refine(
    hasDistinctIds,
  ),
})

const tone = z.enum(['neutral', 'accent', 'success', 'warning', 'danger']).optional()
/**
 * Refuses a repeated edge in the same direction, and a graph that can't be layered, which includes
 * an edge from a node to itself. `layOutDiagram` depends on this.
 */
const diagram = block('diagram', {
  direction: z.enum(['horizontal', 'vertical']).optional(),
  nodes: list(z.strictObject({ id, label: name(), detail: name(240).optional(), tone }), 1, 16).refine(
    hasDistinctIds,
  ),
  edges: list(z.strictObject({ from: id, to: id, label: name().optional() }), 0, 24),
}).refine(
  (given) =>
    isDistinct(given.edges.map(({ from, to }) => `${from} ${to}`)) && layerDiagramNodes(given) !== undefined,
)

/**
 * Leaves out `tabs`, so tabs can't be nested in tabs.
 */
const leafBlock = z.discriminatedUnion('type', [
  chart,
  table,
  outputs,
  checklist,
  diagram,
  block('text', { text: name(4096) }),
])
const tabs = block('tabs', {
  tabs: list(z.strictObject({ id, label: name(), blocks: list(leafBlock, 1, 4) }), 1, 4).refine(
    hasDistinctIds,
  ),
})

const firstVersion = z.strictObject({
  description: name(512).optional(),
  inputs: list(input, 0, 8).refine(hasDistinctIds).default([]),
  blocks: list(z.discriminatedUnion('type', [chart, table, outputs]), 1, 6),
})
/**
 * Widens the first version without taking anything away, so a spec of either version fits the type
 * inferred from this one.
 */
const secondVersion = firstVersion.extend({
  layout: z.enum(['stack', 'dashboard']).optional(),
  accent: z.enum(['app', 'success', 'warning', 'danger']).optional(),
  blocks: list(z.discriminatedUnion('type', [leafBlock, tabs]), 1, 8),
})

export type NativeVisualSpec = z.infer<typeof secondVersion>
export type NativeBlock = NativeVisualSpec['blocks'][number]
export type BlockOf<Type extends NativeBlock['type']> = Extract<NativeBlock, { type: Type }>

type Parsed = { ok: true; spec: NativeVisualSpec } | { ok: false; reason: 'too-large' | 'invalid' }

export function parseNativeVisualSpec(source: string, version: 1 | 2 = 1): Parsed {
  if (!fitsBytes(source, MAX_SOURCE_BYTES)) return { ok: false, reason: 'too-large' }
  // Only the second version limits the total text. Malformed or oversized JSON comes back as
  // undefined, which neither schema accepts, so it ends as `invalid`.
  const value = parseBoundedJson(source, version === 2 ? 12_000 : Infinity)
  const spec = (version === 2 ? secondVersion : firstVersion).safeParse(value).data
  return spec && keepsSharedLimits(spec) ? { ok: true, spec } : { ok: false, reason: 'invalid' }
}

function parseBoundedJson(source: string, maxTextLength: number): unknown {
  let [values, textLength] = [0, 0]
  function fits(value: unknown, depth: number): boolean {
    // Counts string values but not object keys. The counters are shared by the whole walk, and
    // `every` stops it at the first limit passed.
    if (typeof value === 'string') textLength += value.length
    if (++values > 20_000 || depth > 32 || textLength > maxTextLength) return false
    return typeof value !== 'object' || Object.values(value ?? {}).every((inner) => fits(inner, depth + 1))
  }
  try {
    const value: unknown = JSON.parse(source)
    return fits(value, 0) ? value : undefined
  } catch {
    return undefined
  }
}

/** Checks the limits that apply to all blocks together. */
function keepsSharedLimits(spec: NativeVisualSpec): boolean {
  // A tabs block counts itself and its inner blocks, so four tabs with two blocks each make 9 of
  // the 12 allowed.
  const blocks = spec.blocks.flatMap((top): NativeBlock[] => [
    top,
    ...(top.type === 'tabs' ? top.tabs.flatMap((tab) => tab.blocks) : []),
  ])
  const cells = blocks.flatMap(cellsOf)
  const diagrams = blocks.filter((each) => each.type === 'diagram')
  // Declared outside `isSound`, so that all formulas of the visual share one budget. Adding 1 to
  // the sum of 2 and 3 takes five nodes and a depth of 3.
  let nodes = 0
  function isSound(node: Formula, depth: number): boolean {
    if (++nodes > 4096 || depth > MAX_FORMULA_DEPTH) return false
    if (typeof node === 'number') return true
    return 'input' in node
      ? spec.inputs.some((declared) => declared.id === node.input)
      : node.args.every((arg) => isSound(arg, depth + 1))
  }
  return (
    blocks.length <= 12 &&
    cells.length <= 1024 &&
    blocks.flatMap((each) => (each.type === 'checklist' ? each.items : [])).length <= 64 &&
    diagrams.flatMap((each) => each.nodes).length <= 16 &&
    diagrams.flatMap((each) => each.edges).length <= 24 &&
    cells.every((cell) => typeof cell === 'string' || isSound(cell, 1))
  )
}

/**
 * Plain table texts count towards the cell limit too, though they hold no formula to check.
 */
function cellsOf(given: NativeBlock): (string | Formula)[] {
  if (given.type === 'chart') return given.series.flatMap(({ values }) => values)
  if (given.type === 'table') return given.rows.flat()
  return given.type === 'outputs' ? given.items.map(({ value }) => value) : []
}
