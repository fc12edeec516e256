/*
 * Checks how changes and file contents from tool calls become text that can be shown. Two texts
 * are turned into line operations and hunks, and payloads in several formats into one unified
 * diff, from which added and removed lines are counted. Further tables cover reading a file out of
 * a tool result and presenting a payload value as plain text or JSON. The cases share only
 * constants and small helpers, so none depends on another having run.
 */
import { describe, expect, it } from 'vitest'
import { addedFileContentFromPatch } from './applyPatch.ts'
import { editDiffText } from './editDiffText.ts'
import { lineDiff } from '../../../../contracts/helpers/lineDiff.ts'
import { editLineStats, lineStatsOf } from './lineStats.ts'
import { evaluatePresentationSource } from './presentationSource.ts'
import { readToolFileContent } from './readToolFileContent.ts'
import { unifiedDiffHunks } from '../../../../contracts/helpers/unifiedDiff.ts'

/**
 * Each word stands for one line, which lets a row of the table hold a whole file.
 */
const lines = (text: string) => text.split(' ')
const marks = { equal: '', delete: '-', insert: '+' }
const diff = (before: string[], after: string[]) =>
  lineDiff(before, after).map(({ kind, text }) => marks[kind] + text)

describe('line diffs', () => {
  // A replaced line is expected as its deletion followed by its insertion. The last row keeps "b
  // a", the longest run that both texts share, instead of replacing everything.
  it.each([
    ['a b c', 'a c', 'a -b c'],
    ['a b c', 'a x c', 'a -b +x c'],
    ['a b a', 'b a b', '-a b a +b'],
  ])('show the change from "%s" to "%s" as "%s"', (before, after, operations) => {
    expect(diff(lines(before), lines(after)).join(' ')).toBe(operations)
  })

  it('are correct for large files, whether few or most lines differ', () => {
    const before = Array.from({ length: 5000 }, (_, index) => `line ${index}`)
    // The first call swaps one line for another, so the length stays 5000 and index 4000 still
    // means the same place in both texts.
    const after = before.toSpliced(2500, 1, 'new').toSpliced(4000, 0, 'also new')
    expect(diff(before, after).filter((line) => /^[-+]/.test(line))).toEqual([
      '-line 2500',
      '+new',
      '+also new',
    ])
    // Lines whose index is divisible by 7 stay equal; the others all differ.
    const mixed = before.map((line, index) => (index % 7 ? `${line}!` : line))
    const operations = lineDiff(before, mixed)
    // Leaving out the insertions must give the old text, and leaving out the deletions the new
    // one. A diff that replaces everything would pass this too, so the number of equal lines is
    // checked as well.
    expect(operations.flatMap(({ kind, text }) => (kind === 'insert' ? [] : [text]))).toEqual(before)
    expect(operations.flatMap(({ kind, text }) => (kind === 'delete' ? [] : [text]))).toEqual(mixed)
    // The equal lines have the indexes 0, 7, 14 and so on up to 4998, which makes 715.
    expect(operations.filter(({ kind }) => kind === 'equal')).toHaveLength(Math.ceil(5000 / 7))
  })

  // Hunks have three lines of context on each side. Deletions at indexes 10 and 17 have six lines
  // between them, which the two contexts fill completely, so they share a hunk. At 10 and 18 one
  // line is left over, and the hunk splits.
  it.each([
    [7, 1],
    [8, 2],
  ])('put changes that are %i lines apart into %i hunks', (distance, hunks) => {
    const before = Array.from({ length: 30 }, (_, index) => `${index}`)
    const operations = before.map((text, index) => ({
      kind: index === 10 || index === 10 + distance ? ('delete' as const) : ('equal' as const),
      text,
    }))
    const headers = unifiedDiffHunks(operations).filter((line) => line.startsWith('@@'))
    expect(headers).toHaveLength(hunks)
    expect(headers[0]).toMatch(/^@@ -8,\d+ \+8,\d+ @@$/)
  })
})

/**
 * Created files pass "/dev/null" as `from`, while the "diff --git" line names the path on both
 * sides.
 */
const head = (path: string, from = `a/${path}`, to = `b/${path}`) =>
  `diff --git a/${path} b/${path}\n--- ${from}\n+++ ${to}\n`
/**
 * Updates one file and adds another. The "bye" after the end marker must appear neither in the
 * diff nor in the text of b.ts.
 */
const patch =
  '*** Begin Patch\n*** Update File: a.ts\n@@\n x\n-y\n+z\n*** Add File: b.ts\n+one\n+two\n*** End Patch\nbye'

describe('the diff of a tool call', () => {
  // Each row has a payload and the exact diff expected for it, where undefined means that the call
  // changes nothing.
  it.each<[string, Record<string, unknown>, string | undefined]>([
    [
      'an edit that only inserts text',
      { args: { file_path: 'a.ts', old_string: '', new_string: 'x\ny\n' } },
      `${head('a.ts')}@@ -0,0 +1,2 @@\n+x\n+y\n`,
    ],
    [
      'a removed comment that looks like the header of a diff',
      { args: '*** Begin Patch\n*** Update File: a.sql\n@@\n select 1\n--- old\n*** End Patch' },
      `${head('a.sql')}@@ -1,2 +1 @@\n select 1\n--- old\n`,
    ],
    [
      'several edits',
      {
        args: {
          path: 'a.ts',
          edits: [
            { oldText: 'x\ny', newText: 'x\nz' },
            { oldText: 'q', newText: 'q' },
          ],
        },
      },
      `${head('a.ts')}@@ -1,2 +1,2 @@\n x\n-y\n+z\n`,
    ],
    [
      'the old and new text of a file',
      { result: { content: [{ type: 'diff', path: 'a.ts', oldText: null, newText: 'x\n' }] } },
      `${head('a.ts')}@@ -0,0 +1 @@\n+x\n`,
    ],
    [
      'a list of changed files',
      {
        changes: [
          { path: 'a.ts', kind: { type: 'create' }, diff: 'x\ny' },
          { path: 'b.ts', kind: { type: 'update' }, diff: '@@ -4 +4 @@\n-x\n+y\n' },
        ],
      },
      `${head('a.ts', '/dev/null')}@@ -0,0 +1,2 @@\n+x\n+y\n${head('b.ts')}@@ -4 +4 @@\n-x\n+y\n`,
    ],
    [
      'a patch',
      { name: 'apply_patch', args: patch },
      `${head('a.ts')}@@ -1,2 +1,2 @@\n x\n-y\n+z\n${head('b.ts', '/dev/null')}@@ -0,0 +1,2 @@\n+one\n+two\n`,
    ],
    ['nothing if the tool only reads a file', { args: { file_path: 'a.ts' } }, undefined],
  ])('shows %s', (_name, payload, text) => {
    expect(editDiffText(payload)).toBe(text)
  })

  it("counts added and removed lines if the agent doesn't report them", () => {
    expect(lineStatsOf({ linesAdded: 5 })).toEqual({ added: 5, removed: 0 })
    expect(lineStatsOf({ linesCreated: 12 })).toEqual({ added: 12, removed: 0 })
    expect(lineStatsOf({ linesAdded: 'many' })).toBe(undefined)
    // The added lines are z, one and two, and the removed one is y. The "+++" and "---" lines of
    // the file headers must not be counted.
    expect(editLineStats({ args: patch })).toEqual({ added: 3, removed: 1 })
  })

  it('contains the text of a created file', () => {
    expect(addedFileContentFromPatch({ args: patch }, 'b.ts')).toBe('one\ntwo\n')
    // Without a patch, the text comes from the arguments and keeps its missing final line break.
    expect(addedFileContentFromPatch({ args: { content: 'x' } }, 'b.ts')).toBe('x')
  })
})

it.each([
  [{ file: { filePath: 'a.ts', content: 'x' } }, { path: 'a.ts', text: 'x' }],
  [
    { output: 'x', path: 'a.ts' },
    { path: 'a.ts', text: 'x' },
  ],
  [{ tool_output_for_prompt: 'x' }, { text: 'x' }],
])('reads the path and text of a file from the tool result %j: %j', (result, file) => {
  expect(readToolFileContent({ result })).toEqual(file)
})

it.each([{ file: {} }, 'x'])('finds no file in the tool result %j', (result) => {
  expect(readToolFileContent({ result })).toBeUndefined()
})

// In the terminal row, the carriage return lets "20 %" overwrite "10 %", while the colours and the
// window title vanish.
it.each([
  ['indents JSON', { path: ['a'], format: 'value' }, { a: '{"b":1}' }, '{\n  "b": 1\n}', 'json'],
  ['shows a number', { path: ['a'], format: 'value' }, { a: 5 }, '5', 'plain'],
  [
    'omits a value of another type than the expected one',
    { path: ['a'], format: 'value', accept: 'string' },
    { a: 5 },
    undefined,
    undefined,
  ],
  [
    'shows terminal output as plain text',
    { path: ['a'], format: 'terminal' },
    { a: '\x1b[31m10 %\r\x1b[0m20 %\x1b]0;t\x07\r\nok' },
    '20 %\nok',
    'plain',
  ],
  [
    'joins the texts of a list',
    { path: ['a'], format: 'text-list', eachPath: ['t'] },
    { a: [{ t: 'x' }, {}, { t: 'y' }] },
    'x\n\ny',
    'plain',
  ],
] as const)('the presentation of a payload %s', (_case, source, payload, text, language) => {
  const presented = evaluatePresentationSource({ root: 'payload', ...source } as never, {
    payload,
    streams: {},
  })
  // A result of undefined gives two undefined values, which is what the row with the omitted value
  // expects.
  expect([presented?.text, presented?.language]).toEqual([text, language])
})
