import { expect, it } from 'vitest'
import { commandOutput, mergeToolCall, toolItemType, toolPayload, type ToolCallState } from './toolPayload.ts'

const path = '/project/sum.js'
const text = (value: string) => ({
  type: 'content' as const,
  content: { type: 'text' as const, text: value },
})
const diff = (oldText: string | null, newText: string) => ({ type: 'diff' as const, path, oldText, newText })
const unified = `--- a\n+++ b\n@@ -40,2 +40,2 @@\n same\n-old\n+new\n`
const hunk = (place: string) => [`@@ ${place} @@`, ' one', '-two', '+2'].join('\n')

/* Tool calls as agents report them. Each agent reports the same facts in different fields. */
it.each<[string, ToolCallState, Record<string, unknown>]>([
  [
    'why an edit failed',
    { kind: 'edit', status: 'failed', content: [diff('one', '2')], rawOutput: { error: 'No such text.' } },
    { status: 'error', result: 'No such text.' },
  ],
  [
    'several edits of a file, with line numbers',
    {
      kind: 'edit',
      content: [diff('one\ntwo', 'one\n2\n2b'), diff('one\ntwo', 'one\n2')],
      locations: [
        { path, line: 10 },
        { path, line: 31 },
      ],
    },
    {
      changeKind: 'edit',
      changes: [{ path, kind: 'update', diff: `${hunk('-10,2 +10,3')}\n+2b\n${hunk('-30,2 +31,2')}` }],
      linesAdded: 3,
      linesRemoved: 2,
    },
  ],
  [
    'several edits of a file, without line numbers',
    {
      kind: 'edit',
      content: [diff('one\ntwo', 'one\n2\n2b'), diff('one\ntwo', 'one\n2')],
      locations: [{ path }],
    },
    { changes: [{ path, kind: 'update', diff: `${hunk('-1,2 +1,3')}\n+2b\n${hunk('-4,2 +5,2')}` }] },
  ],
  [
    'a whole file, with the line number of the change',
    {
      kind: 'edit',
      content: [diff('1\n2\n3\n4\n5\nold', '1\n2\n3\n4\n5\nnew')],
      locations: [{ path, line: 6 }],
    },
    { changes: [{ path, kind: 'update', diff: '@@ -3,4 +3,4 @@\n 3\n 4\n 5\n-old\n+new' }] },
  ],
  [
    'a complete diff, instead of only the changed text',
    { kind: 'edit', content: [diff('old', 'new')], rawOutput: { metadata: { diff: unified } } },
    { changes: [{ path, kind: 'update', diff: unified }], linesAdded: 1, linesRemoved: 1 },
  ],
  [
    'a new file',
    { kind: 'edit', content: [diff(null, 'a\nb\n')] },
    { changeKind: 'create', args: { path, content: 'a\nb\n' }, linesAdded: 2, linesRemoved: 0 },
  ],
  [
    'a patch of several files',
    {
      kind: 'edit',
      content: [
        { ...diff('old', 'new'), _meta: { kind: 'update' } },
        { ...diff(null, 'a'), path: '/project/a.js', _meta: { kind: 'add' } },
      ],
    },
    { changeKind: 'edit', fileCount: 2, linesAdded: 2, linesRemoved: 1 },
  ],
  [
    'a patch of several files in a single diff',
    {
      kind: 'edit',
      rawOutput: {
        metadata: {
          diff: `${unified}\n${unified}`,
          files: [
            { filePath: path, type: 'update', patch: unified },
            { filePath: '/project/a.js', type: 'delete', patch: '--- a\n+++ a\n@@ -1,1 +0,0 @@\n-gone\n' },
          ],
        },
      },
    },
    {
      fileCount: 2,
      changes: [
        { path, kind: 'update' },
        { path: '/project/a.js', kind: 'delete' },
      ],
      linesAdded: 1,
      linesRemoved: 2,
    },
  ],
  [
    'a patch that deletes a file',
    { kind: 'edit', content: [{ ...diff('gone', ''), _meta: { kind: 'delete' } }] },
    { path, changeKind: 'delete', linesRemoved: 1 },
  ],
  [
    'a patch that only moves a file',
    { kind: 'edit', content: [{ ...diff('', ''), _meta: { kind: 'update' } }] },
    { path, changeKind: 'move' },
  ],
  [
    'a new file without a diff',
    {
      kind: 'edit',
      locations: [{ path }],
      rawInput: { filePath: path, content: 'a\n' },
      rawOutput: { metadata: { exists: false } },
    },
    { changeKind: 'create', args: { path, content: 'a\n' }, linesAdded: 1 },
  ],
  [
    'an exit code in the output',
    { kind: 'execute', rawOutput: 'Exit code 2\nNo such file' },
    { exitCode: 2 },
  ],
  [
    'an exit code in the metadata',
    { kind: 'execute', rawOutput: { metadata: { exit: 1 } } },
    { exitCode: 1 },
  ],
  [
    'a file, without the line numbers that the model sees',
    {
      kind: 'read',
      status: 'completed',
      locations: [{ path }],
      content: [text('```\n9\tone\n10\ttwo\n[File truncated]\n```')],
    },
    { result: { path, content: 'one\ntwo\n[File truncated]' } },
  ],
  [
    'an answer that consists only of code blocks',
    {
      status: 'completed',
      rawInput: { subagent_type: 'explorer' },
      content: [text('```ts\na()\n```\nor\n```ts\nb()\n```')],
    },
    { result: '```ts\na()\n```\nor\n```ts\nb()\n```' },
  ],
  [
    'a sub-agent',
    { title: 'Task', rawInput: { subagent_type: 'reviewer', description: 'Look' } },
    { isSubAgent: true, title: 'Look' },
  ],
  [
    'the end of plan mode',
    { name: 'exit_plan', kind: 'switch_mode', rawInput: { plan: '1. Go' } },
    { name: 'ExitPlanMode' },
  ],
  ['a compaction', { title: 'Compact conversation', kind: 'think' }, { name: 'compact' }],
])('reads from a tool call: %s', (_name, call, payload) => {
  expect(toolPayload(toolItemType(call), call)).toMatchObject(payload)
})

it.each([
  [
    'result',
    { result: { content: [text('Made #7').content], structuredContent: null, _meta: null }, error: null },
    { content: [text('Made #7').content] },
  ],
  ['error', { result: null, error: { message: 'No such tool' } }, 'No such tool'],
])(
  'recognizes an MCP tool call that Codex reports as a command, and reads its %s',
  (_name, rawOutput, result) => {
    const started = mergeToolCall(
      {},
      {
        toolCallId: '1',
        kind: 'execute',
        title: 'github: create_issue',
        rawInput: { server: 'github', tool: 'create_issue', arguments: { title: 'Crumbs' } },
        _meta: { is_mcp_tool_call: true },
      },
    )
    const asked = mergeToolCall(started, { toolCallId: '1', kind: 'execute', status: 'pending' })
    const ended = mergeToolCall(asked, { toolCallId: '1', status: 'completed', rawOutput })
    expect(toolItemType(started)).toBe('mcp_tool_call')
    expect(toolPayload('mcp_tool_call', ended)).toMatchObject({
      name: 'mcp__github__create_issue',
      args: { title: 'Crumbs' },
      result,
    })
  },
)

it("doesn't show a helper's task as its answer", () => {
  const rawInput = { subagent_type: 'reviewer', prompt: 'Look' }
  const answeredWith = (answer: string) => toolPayload('tool_call', { rawInput, content: [text(answer)] })
  expect(answeredWith('Look')).not.toHaveProperty('result')
  expect(answeredWith('Fine')).toHaveProperty('result')
})

it('includes stderr in the output of a command', () => {
  expect(commandOutput({ rawOutput: { stdout: 'one', stderr: 'two' } })).toBe('one\ntwo')
  expect(commandOutput({ rawOutput: { stdout: '', stderr: 'two' } })).toBe('two')
})

it('removes only the outer code fence around the output of a command', () => {
  const readme = '# Start\n```sh\nnpm start\n```'
  expect(commandOutput({ content: [text(`\`\`\`\`console\n${readme}\n\`\`\`\``)] })).toBe(readme)
})

it('shows the result of an automatic review without its internal ids', () => {
  const rawInput = { reviewId: '1c7e', targetItemId: 'call_1', action: { command: 'ls' } }
  const content = [text('Status: Denied\nAction: exec ls')]
  const payload = toolPayload('tool_call', { kind: 'think', status: 'failed', rawInput, content })
  expect(payload).toEqual({
    name: 'think',
    kind: 'think',
    status: 'error',
    result: 'Status: Denied\nAction: exec ls',
  })
})
