/*
 * Checks that the instructions given to agents, `VISUAL_FORMATS`, agree with the parsers. Their
 * examples are split and parsed like an answer, and each limit in the table is read from their
 * text and tried against `parseNativeVisualSpec`. The small builders make blocks with a chosen
 * count of one thing, so that a single limit is tested at a time.
 */
import { expect, it } from 'vitest'
import { VISUAL_FORMATS } from '../../../host/threads/visualFormats.ts'
import { parseNativeVisualSpec } from './native/nativeVisualSpec.ts'
import { splitAssistantText } from './splitAssistantText.ts'

it('recognises every visual that the instructions for agents give as an example', () => {
  const visuals = splitAssistantText(VISUAL_FORMATS).filter((segment) => 'version' in segment)
  expect(visuals.map(({ kind, title, complete }) => [kind, title, complete])).toEqual([
    ['native', 'Cost of seats', true],
    ['visual', 'Title', true],
  ])
  expect(parseNativeVisualSpec(visuals[0]!.source, 2)).toMatchObject({ ok: true })
})

const repeat = <Entry>(count: number, entry: Entry) => Array.from({ length: count }, () => entry)
const named = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `n${index}`, label: 'a' }))
const text = (length: number) => ({ type: 'text', text: 'a'.repeat(length) })
const outputs = (count: number, label = 'a') => ({
  type: 'outputs',
  items: repeat(count, { label, value: 1 }),
})
const table = (columns: number, rows: number) => ({
  type: 'table',
  columns: repeat(columns, { label: 'a' }),
  rows: repeat(rows, repeat(columns, 'a')),
})
const chart = (labels: number, series: number) => ({
  type: 'chart',
  kind: 'line',
  labels: repeat(labels, 'a'),
  series: repeat(series, { label: 'a', values: repeat(labels, 1) }),
})
/**
 * Edges lead from a lower to a higher node index, so no cycle can arise. Nine nodes allow 9 × 8 /
 * 2 = 36 such edges, which caps the count that can be tested.
 */
const diagram = (nodes: number, edges: number) => ({
  type: 'diagram',
  nodes: named(nodes),
  edges: named(nodes)
    .flatMap(({ id: from }, index) => named(nodes).map(({ id: to }, other) => index < other && { from, to }))
    .filter(Boolean)
    .slice(0, edges),
})
const slider = { min: 0, max: 1, step: 1, value: 0 }

// In the last case, three texts take 9000 characters and the four type names 16, so the fourth
// text gets `count` − 9016.
it.each<[string, (count: number) => object[], ((count: number) => object[])?]>([
  ['blocks', (count) => repeat(count, text(1))],
  ['inputs', () => [text(1)], (count) => named(count).map((input) => ({ ...input, ...slider }))],
  ['columns', (count) => [table(count, 1)]],
  ['rows', (count) => [table(1, count)]],
  ['labels', (count) => [chart(count, 1)]],
  ['series', (count) => [chart(1, count)]],
  ['items', (count) => [outputs(count)]],
  ['nodes', (count) => [diagram(count, 0)]],
  ['edges', (count) => [diagram(9, count)]],
  ['characters in a label', (count) => [outputs(1, 'a'.repeat(count))]],
  // The names of the four blocks' types count, too.
  ['in all', (count) => [...repeat(3, text(3000)), text(count - 9000 - 4 * 'text'.length)]],
])('tells agents the real limit: %s', (what, blocks, inputs = () => []) => {
  // Takes the number in front of the words, so a limit missing from the instructions fails the
  // test here.
  const most = Number(new RegExp(`(\\d+) ${what}`).exec(VISUAL_FORMATS)![1])
  const isShown = (count: number) =>
    parseNativeVisualSpec(JSON.stringify({ blocks: blocks(count), inputs: inputs(count) }), 2).ok
  // The limit itself must pass and one more must fail, which together show that the number is
  // exact.
  expect([isShown(most), isShown(most + 1)]).toEqual([true, false])
})
