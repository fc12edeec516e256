/*
 * Checks the path from single steps to summaries: the category of a step, the sections of a group,
 * the recognition of edits to one file, and the folding of successive edits. The helpers build
 * minimal items, so each case shows just the fields that matter to it. Expected values are reduced
 * to short strings or pairs, which keeps the order of sections and entries visible.
 */
import { describe, expect, it } from 'vitest'
import type { RuntimeItem } from '../../items/types.ts'
import { activityCategory } from './activityCategory.ts'
import { editOnlySummary, groupSameFileEdits, summarizeActivityCategories } from './activitySummary.ts'

/**
 * Shared by all cases in the file, so that every item gets its own id. No expectation relies on
 * the actual numbers.
 */
let count = 0
const item = (
  type: string,
  payload: object = {},
  state: RuntimeItem['state'] = 'completed',
): RuntimeItem => ({
  id: `${++count}`,
  type,
  state,
  payload: payload as Record<string, unknown>,
  streams: {},
})
/**
 * Passing `{}` as `lines` replaces the default and gives an edit whose line counts are unknown.
 */
const edit = (path: string, lines: object = { linesAdded: 2 }) => item('file_change', { path, ...lines })
const thought = () => item('reasoning')

// The names are chosen to reach different stages of the decision. The MCP row also has the kind
// "read", which proves that MCP is checked before the kind.
it.each<[string, object, string]>([
  ['command_execution', { command: 'cat a.ts' }, 'viewed'],
  ['command_execution', { command: 'ls' }, 'searched'],
  ['command_execution', { command: 'make' }, 'executed'],
  ['tool_call', { name: 'Task', isSubAgent: true }, 'executed'],
  ['mcp_tool_call', { name: 'mcp__docs__read', kind: 'read' }, 'mcp'],
  ['tool_call', { name: 'x', kind: 'fetch' }, 'searched'],
  ['tool_call', { name: 'apply_patch' }, 'edited'],
  ['tool_call', { name: '3 reads, 2 edits' }, 'viewed'],
  ['tool_call', { name: 'Running the tests' }, 'executed'],
  ['tool_call', { name: 'bash' }, 'executed'],
  ['tool_call', { name: 'ponder' }, 'other'],
])('a %s %j counts as %s', (type, payload, category) => {
  expect(activityCategory(item(type, payload))).toBe(category)
})

describe('the summary of a group of steps', () => {
  it('starts with the most frequent kind of step', () => {
    // A state other than 'completed' is what makes `hasRunning` true for the section.
    const running = item('web_search', {}, 'started')
    const sections = summarizeActivityCategories([
      edit('a.ts'),
      item('tool_call', { name: 'Read' }),
      running,
      item('tool_call', { name: 'Edit', args: { file_path: 'b.ts', old_string: 'a\nb', new_string: 'c' } }),
    ])
    // The search and the read both occur once, so the order of `ACTIVITY_CATEGORIES` puts the
    // search first, although the read comes earlier in the input.
    expect(sections.map(({ count, label, hasRunning }) => `${count} ${label} ${hasRunning}`)).toEqual([
      '2 edits false',
      '1 search true',
      '1 read false',
    ])
    // The first edit adds 2 lines. The second replaces two lines with one, so it adds 1 and
    // removes 2, which makes 3 and 2 in total.
    expect(sections[0]?.diffSummary).toEqual({ added: 3, removed: 2 })
  })

  it('has no line totals if the line counts of an edit are unknown', () => {
    const [edits] = summarizeActivityCategories([edit('a.ts'), edit('b.ts', {})])
    expect(edits).not.toHaveProperty('diffSummary')
  })

  // In the first case, `./src/a.ts` and `src/a.ts` have to give the same key, and the thought
  // between them must not be counted. `fileCount` makes the file of an edit ambiguous, so no
  // common file is reported.
  it.each([
    ['edits of one file', [edit('src/a.ts'), thought(), edit('./src/a.ts')], true, 2],
    ['edits of two files', [edit('a.ts'), edit('b.ts')], true, undefined],
    ['edits that change several files each', [edit('a.ts', { fileCount: 2 }), edit('a.ts')], true, undefined],
    ['one edit', [edit('a.ts')], true, undefined],
    ['an edit and a read', [edit('a.ts'), item('tool_call', { name: 'Read' })], false, undefined],
    ['only reasoning', [thought()], false, undefined],
  ])('recognizes whether all steps edit the same file: %s', (_name, items, editOnly, sameFileCount) => {
    const summary = editOnlySummary(items)
    expect([summary.editOnly, summary.sameFile?.count]).toEqual([editOnly, sameFileCount])
  })

  it('combines successive edits of the same file, with the thoughts between them', () => {
    const items = [edit('a.ts'), thought(), edit('a.ts'), thought(), edit('b.ts'), thought()]
    const entries = groupSameFileEdits(items).map((entry) =>
      entry.kind === 'item' ? entry.item.type : `${entry.items.length} items, ${entry.summary.count} edits`,
    )
    // The thought after the second edit of `a.ts` stays separate, because no further edit of that
    // file follows it.
    expect(entries).toEqual(['3 items, 2 edits', 'reasoning', 'file_change', 'reasoning'])
  })
})
