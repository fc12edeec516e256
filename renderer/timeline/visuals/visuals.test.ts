/*
 * Tests the functions behind visuals: splitting an answer, validating a native visual, evaluating
 * formulas, laying out diagrams, and sorting and copying tables, plus finding the HTML of an MCP
 * app. The small builders make specifications, most of which are passed as JSON to
 * `parseNativeVisualSpec`.
 */
import { expect, it } from 'vitest'
import { layerDiagramNodes } from './native/diagramLayout.ts'
import { evaluateNativeVisualFormula, snapToInputGrid, type Formula } from './native/formulas.ts'
import { parseNativeVisualSpec } from './native/nativeVisualSpec.ts'
import { tableAsText, tableRows } from './native/tableRows.ts'
import { findMcpAppResource } from '../../contracts/records/extensions/mcpAppResource.ts'
import { splitAssistantText } from './splitAssistantText.ts'

it('separates visuals from the text of an answer, but not those inside code blocks', () => {
  const code = '~~~\n```quorvane-html-v1\n~~~\n'
  // Four backticks open the first visual, so three inside it belong to its source. The last one
  // has no closing fence and stays incomplete.
  expect(
    splitAssistantText(
      `${code}\`\`\`\`quorvane-html-v1 A b\n\`\`\`\n\`\`\`\`\nOn\n\`\`\`quorvane-visual-v2\n{`,
    ),
  ).toEqual([
    { kind: 'markdown', text: code },
    { kind: 'visual', version: 1, title: 'A b', source: '```\n', complete: true },
    { kind: 'markdown', text: 'On\n' },
    { kind: 'native', version: 2, title: '', source: '{', complete: false },
  ])
})

const output = (value: unknown) => ({ type: 'outputs', items: [{ label: 'a', value }] })
/**
 * A bare number is one level and each `add` one more, so `nested(3)` is 1 inside two additions.
 */
const nested = (depth: number): unknown => (depth === 1 ? 1 : { op: 'add', args: [nested(depth - 1), 1] })
const graph = (...edges: string[]) => ({
  type: 'diagram',
  nodes: ['a', 'b', 'c'].map((id) => ({ id, label: id })),
  edges: edges.map((edge) => ({ from: edge[0]!, to: edge[1]! })),
})
const tabs = (inner: unknown) => ({ type: 'tabs', tabs: [{ id: 'a', label: 'a', blocks: [inner] }] })
/**
 * Six columns times 100 rows. A second copy inside tabs gives 1,200 cells, so that case also shows
 * that cells in tabs count.
 */
const cells600 = {
  type: 'table',
  columns: Array(6).fill({ label: 'a' }),
  rows: Array(100).fill(Array(6).fill(1)),
}
/**
 * In floating point, 0.3 / 0.1 is 2.9999999999999996, so a plain test for a whole number of steps
 * would refuse this value.
 */
const input = { id: 'x', label: 'x', min: 0, max: 1, step: 0.1, value: 0.3 }

it.each([
  ['accepts', 'an input value that matches its step', { inputs: [input], blocks: [output({ input: 'x' })] }],
  [
    'rejects',
    'an input value between two steps',
    { inputs: [{ ...input, value: 0.35 }], blocks: [output(1)] },
  ],
  ['rejects', 'an input that is not declared', { blocks: [output({ input: 'x' })] }],
  ['accepts', 'twelve nested levels', { blocks: [output(nested(12))] }],
  ['rejects', 'thirteen nested levels', { blocks: [output(nested(13))] }],
  ['accepts', '600 cells', { blocks: [cells600] }],
  ['rejects', '1,200 cells', { blocks: [cells600, tabs(cells600)] }],
  ['rejects', 'a cycle', { blocks: [graph('ab', 'ba')] }],
  ['rejects', 'an edge to a missing node', { blocks: [graph('az')] }],
  ['rejects', 'tabs inside tabs', { blocks: [tabs(tabs(output(1)))] }],
  ['rejects', 'an unknown key', { blocks: [output(1)], script: 'x' }],
])('%s a visual with %s', (verdict, _name, spec) => {
  expect(parseNativeVisualSpec(JSON.stringify(spec), 2).ok).toBe(verdict === 'accepts')
})

it('returns no result for a formula if one of its steps has none', () => {
  // 1 / 0 has no finite result, and `min` must not hide that by returning its other argument.
  const infinite: Formula = { op: 'divide', args: [1, 0] }
  expect(evaluateNativeVisualFormula({ op: 'min', args: [infinite, 1] }, new Map())).toBeNull()
})

it('rounds a value to the steps of its input, and keeps it within the limits', () => {
  expect([0.31, 7].map((value) => snapToInputGrid(input, value))).toEqual([0.3, 1])
})

it("places a diagram's node after all nodes that lead to it", () => {
  // Node c is one edge from a, but two by way of b, and the longer way decides.
  expect(layerDiagramNodes(graph('ab', 'ac', 'bc'))?.get('c')).toBe(2)
})

it('sorts a table with numbers before texts and empty cells last, in both directions', () => {
  // The first cell refers to an input missing from the empty map, so it counts as empty and is
  // shown as '–'.
  const rows = [[{ input: 'gone' }], ['a'], [1], ['b'], [2]]
  const sorted = (direction: 'ascending' | 'descending') =>
    tableRows(
      { type: 'table', columns: [{ label: 'a' }], rows },
      new Map(),
      { query: '', sort: { column: 0, direction } },
      'en',
    ).map(({ texts }) => texts[0])
  expect(sorted('ascending')).toEqual(['1', '2', 'a', 'b', '–'])
  expect(sorted('descending')).toEqual(['2', '1', 'b', 'a', '–'])
})

it('escapes formulas in a copied table, so that no spreadsheet runs them', () => {
  // The leading space must not hide the `=`, so an apostrophe goes in front. The number −1 stays
  // bare, and the text with a tab and a quote is quoted, with its quote doubled.
  expect(tableAsText([[' =1', -1, 'a\t"']])).toBe(`' =1\t-1\t"a\t"""`)
})

// The first case shows that neither capitals nor a space after the semicolon matter. The byte 0xFF
// never occurs in UTF-8, so the last blob gives no result.
it.each([
  ['reads the HTML of an MCP app', { mimeType: 'Text/HTML; profile=mcp-app', blob: btoa('<p>') }, '<p>'],
  ['ignores HTML that is not marked as an MCP app', { mimeType: 'text/html', text: '<p>' }, undefined],
  [
    'ignores an MCP app that is not valid UTF-8',
    { mimeType: 'text/html;profile=mcp-app', blob: btoa('\xff') },
    undefined,
  ],
])('%s', (_name, resource, html) => {
  expect(
    findMcpAppResource({ content: [{ type: 'resource', resource: { uri: 'ui://a', ...resource } }] })?.text,
  ).toBe(html)
})
