/*
 * Checks that tool call payloads become the expected row titles and icons, and covers the helpers
 * behind them: line ranges, icons picked from a title's words, and skill names taken from paths.
 * The large table runs each payload through `toolCallTitle` without options, while separate cases
 * cover the bare agent title and the split into prefix and path. Titles are compared as whole
 * strings, so a change of wording or punctuation fails here.
 */
import { describe, expect, it } from 'vitest'
import { readLineRange, skillNameFromPath } from './toolArguments.ts'
import { titleIcon } from './titleIcon.ts'
import { toolCallTitle } from './toolCallTitle.ts'

/**
 * The same arguments serve several agent cases, so only the flags or the tool name explain why the
 * wording differs: "Reviewer agent", "Reviewer agent continues" or "Reviewer (crew)".
 */
const reviewer = { subagent_type: 'Reviewer', description: 'Check the diff' }

describe('the title of a tool call', () => {
  // Each row holds a label, the payload, the icon and the title. In the first row, offset 10 and
  // limit 5 give 10-14, because the range includes its last line.
  it.each<[string, Record<string, unknown>, string, string]>([
    [
      'a read',
      { name: 'Read', args: { file_path: 'src/a.ts', offset: 10, limit: 5 } },
      'file',
      'Read 10-14: src/a.ts',
    ],
    [
      'a search',
      { name: 'Grep', args: { pattern: 'todo', path: '/home/me/project/src' } },
      'search',
      'Search for “todo” in project/src',
    ],
    [
      'a shell command',
      { name: 'Bash', args: { command: 'cd x && npm test' } },
      'terminal',
      'Run: cd x && npm test',
    ],
    ['a web search', { name: 'WebSearch', args: { query: 'zod' } }, 'web', 'Search the web: zod'],
    ['a plan update', { name: 'TodoWrite', args: { todos: [] } }, 'plan', 'Update plan'],
    ['an MCP tool', { name: 'mcp__issue_tracker__get_issue' }, 'mcp', 'issue tracker: get issue'],
    [
      'an MCP tool with a separate server name',
      { name: 'search', serverId: 'docs', kind: 'search' },
      'mcp',
      'docs: search',
    ],
    ['a skill', { name: 'Skill', args: { skill: 'release' } }, 'skill', 'Skill release'],
    [
      'a read of a skill file',
      { name: 'Read', args: { file_path: '/x/skills/release/SKILL.md' } },
      'skill',
      'Skill release',
    ],
    [
      'a workflow',
      { name: 'Workflow', args: { description: 'Review all' } },
      'workflow',
      'Workflow: Review all',
    ],

    ['a sub-agent', { name: 'Task', args: reviewer }, 'agent', 'Reviewer agent: Check the diff'],
    [
      'a resumed sub-agent',
      { name: 'x', isSubAgent: true, isSubAgentResume: true, args: reviewer },
      'agent',
      'Reviewer agent continues: Check the diff',
    ],
    [
      'an agent of another provider',
      { name: 'run', isCrossagent: true, title: 'Fix the build' },
      'agent',
      'Other agent: Fix the build',
    ],
    [
      'a member of a crew',
      { name: 'run', isSubAgent: true, isCrew: true, args: reviewer },
      'agent',
      'Reviewer (crew): Check the diff',
    ],

    [
      'an ACP read',
      { name: 'Read File', title: 'Read File', kind: 'read', locations: [{ path: 'src/a.ts' }] },
      'file',
      'Read: src/a.ts',
    ],
    [
      'an ACP read that only has a title',
      { title: 'Reading `src/a.ts`', kind: 'read' },
      'file',
      'Read: src/a.ts',
    ],
    ['an ACP edit', { title: 'Edit src/a.ts', kind: 'edit' }, 'edit', 'Edit: src/a.ts'],
    [
      'an ACP edit without a path',
      { title: 'Tidy up the imports', kind: 'edit' },
      'edit',
      'Tidy up the imports',
    ],
    [
      'an ACP move',
      { kind: 'move', locations: [{ path: 'a.ts' }, { path: 'b.ts' }] },
      'edit',
      'Move: a.ts → b.ts',
    ],
    ['an ACP command', { title: 'Run tests', kind: 'execute' }, 'terminal', 'Run: tests'],
    [
      'an ACP fetch',
      { title: 'Fetch docs', kind: 'fetch', args: { url: 'https://a.b' } },
      'web',
      'Fetch: https://a.b',
    ],
    ['an ACP mode', { title: 'Plan', kind: 'switch_mode' }, 'plan', 'Switch mode: Plan'],
    [
      'a reasoning step',
      { title: 'Searching for callers', kind: 'think' },
      'search',
      'Searching for callers',
    ],
    ['an unknown tool', { name: 'frobnicate' }, 'plan', 'frobnicate'],
  ])('for %s is $3', (_name, payload, icon, title) => {
    // `toMatchObject` ignores the `parts` that titles ending in a path also carry.
    expect(toolCallTitle(payload)).toMatchObject({ icon, title })
  })

  it('omits the role of a sub-agent if a bare title is requested', () => {
    const bare = (payload: object) =>
      toolCallTitle({ name: 'run', ...payload }, { bareAgentTitle: true }).title
    // The arguments name the role "Reviewer" as well, but only the description may remain.
    expect(bare({ isSubAgent: true, args: reviewer })).toBe('Check the diff')
    // No agent flag is set here, so `agentTitle` yields nothing. Without a description either, the
    // name is all that is left to show.
    expect(toolCallTitle({ name: 'Agent' }, { bareAgentTitle: true }).title).toBe('Agent')
  })

  it('separates the path from the words before it', () => {
    // The prefix keeps its colon and space, so prefix and path joined give the full title.
    // `filePath` tells a file path from other text after a label.
    expect(toolCallTitle({ name: 'Edit', args: { file_path: 'src/a.ts' } }).parts).toEqual({
      prefix: 'Edit: ',
      path: 'src/a.ts',
      filePath: true,
    })
  })
})

// An offset of 0 counts as the first line, so a limit of 50 ends at 50. An end before the start is
// dropped, and a range of one line is written as a single number.
it.each([
  [{ offset: 0, limit: 50 }, '1:50'],
  [{ line: 7 }, '7'],
  [{ start: 10, end: 5 }, '10'],
  [{ limit: 1 }, '1'],
])('reads the line range %j as %s', (args, range) => {
  expect(readLineRange(args)).toBe(range)
})

it('reads no line range without a start', () => {
  expect(readLineRange({ end: 5 })).toBeUndefined()
})

// In a summary with counts, the larger count decides: 3 reads outweigh 2 edits. At 2 each the edit
// wins, and an unknown word at 2 each leads to the general icon.
it.each([
  ['Searching the web for x', 'web'],
  ['3 reads, 2 edits', 'file'],
  ['2 reads, 2 edits', 'edit'],
  ['2 reads, 2 dances', 'plan'],
  ['Deleting old files', 'delete'],
])('gives "%s" the icon %s', (title, icon) => {
  expect(titleIcon(title)).toBe(icon)
})

// The path may follow other words, stand in backticks or use backslashes, and the case of the file
// name doesn't matter. A dot folder such as `.system` is skipped if the skill's folder follows it.
it.each([
  ['View 1:20: /x/skills/.system/review/SKILL.md', 'review'],
  ['`C:\\x\\skills\\review\\skill.md`', 'review'],
])('finds the skill in "%s": %s', (text, skill) => {
  expect(skillNameFromPath(text)).toBe(skill)
})

it.each(['/x/skills/SKILL.md', '/x/skills/.hidden/SKILL.md', '/x/docs/review/SKILL.md'])(
  'finds no skill in "%s"',
  (text) => {
    // It has to be undefined, not an empty string, because `toolCallTitle` treats an empty string
    // as a skill without a known name.
    expect(skillNameFromPath(text)).toBeUndefined()
  },
)
