/*
 * Checks how agent reports become timeline events, by feeding hand-built session updates to a
 * mapper created for thread 't'. Many cases send whole turns through `readTurns`, which applies
 * the mapper's events to an in-memory history and returns the resulting items as short text lines.
 * The others call the mapper directly and look at the events it returns, or apply them to a
 * history themselves. The mapper keeps state between calls, so the order of calls within a case
 * matters: a question, a refusal or a stop has to reach the mapper before the result that it
 * changes.
 */
import type { SessionUpdate, SubagentUpdate } from '@agentclientprotocol/sdk/unstable'
import { expect, it } from 'vitest'
import { createHistories } from '../history/histories.ts'
import { openStore } from '../store/openStore.ts'
import { toLine } from '../testing/readHistory.ts'
import type { RuntimeEvent } from '../../renderer/contracts/records/threads/runtimeEvent.ts'
import { createUpdateMapper } from './updateMapper.ts'

/**
 * Without an id, the field is left out entirely. Such chunks join one message until an empty text,
 * another kind of item or the end of the turn closes it.
 */
const says = (text: string, messageId?: string): SessionUpdate => ({
  sessionUpdate: 'agent_message_chunk',
  content: { type: 'text', text },
  ...(messageId && { messageId }),
})
/**
 * `rest` comes last, so that a case can replace the default title. The cast is needed because
 * `rest` is a plain object, which also lets cases send fields like `_meta` in any shape.
 */
const call = (id: string, rest: object): SessionUpdate =>
  ({ sessionUpdate: 'tool_call', toolCallId: id, title: 'Tool', ...rest }) as SessionUpdate
/**
 * Has no default title, unlike `call`, so an update contains just the fields that its case is
 * about.
 */
const update = (id: string, rest: object): SessionUpdate =>
  ({ sessionUpdate: 'tool_call_update', toolCallId: id, ...rest }) as SessionUpdate
/**
 * Builds output as content of the call. Cases about output in `_meta` or from a terminal of the
 * host don't use this, because the mapper reads those in other ways.
 */
const prints = (text: string) => [{ type: 'content', content: { type: 'text', text } }]

// Each row has a name, the reports of a single turn and the lines expected in the history after
// that turn has ended. A pair such as `['t', 'early ']` is output of a terminal instead of a
// session update.
it.each<[string, Report[], string[]]>([
  ['joins the chunks of a message', [says(''), says('Hel'), says('lo')], ['agent: Hello']],
  ['shows an abandoned plan as empty', [{ sessionUpdate: 'plan', entries: [] }], ['plan: ']],
  ['keeps consecutive messages apart', [says('One', 'a'), says('Two', 'b')], ['agent: One', 'agent: Two']],
  [
    'escapes spaces and brackets in the name of a linked file',
    [
      {
        sessionUpdate: 'agent_message_chunk',
        content: { type: 'resource_link', name: 'a [1].md', uri: 'file:///my notes/a (1).md' },
      },
    ],
    ['agent: [a \\[1\\].md](file:///my%20notes/a%20%281%29.md)'],
  ],
  [
    'starts a new message after an empty chunk',
    [says('One'), says(''), says('Two')],
    ['agent: One', 'agent: Two'],
  ],
  [
    'shows a plan that the agent updates with a tool',
    [
      call('1', { title: 'todos', rawInput: {} }),
      update('1', { rawInput: { todos: [{ content: 'Look', status: 'pending' }] }, status: 'completed' }),
    ],
    ['tool_call success: todos', 'plan: Look'],
  ],
  [
    'shows a tool call between the messages around it',
    [says('Before'), call('1', { kind: 'read', status: 'completed', title: 'Read a' }), says('After')],
    ['agent: Before', 'tool_call success: Read a', 'agent: After'],
  ],
  [
    'combines all reports about a tool call',
    [
      call('1', { kind: 'execute', title: 'Terminal', rawInput: {} }),
      update('1', { rawInput: { command: 'ls' }, title: null }),
      update('1', { _meta: { seen: true } }),
      update('1', { status: 'completed', rawOutput: { output: 'a\nb', exitCode: 0 } }),
    ],
    ['command success: ls > a\nb'],
  ],
  [
    "doesn't show the description of a command as its output",
    [
      call('1', { kind: 'execute', title: 'make', status: 'pending', content: prints('[in oven] (Bake)') }),
      update('1', { status: 'completed', content: [] }),
    ],
    ['command success: make > '],
  ],
  [
    'shows output that a command had printed before it was first reported',
    [
      call('1', { kind: 'execute', title: 'make', status: 'in_progress', content: prints('one') }),
      update('1', { status: 'completed', content: prints('one\ntwo') }),
    ],
    ['command success: make > one\ntwo'],
  ],
  [
    'shows output only once if the agent repeats it in full each time',
    [
      call('1', { kind: 'execute', rawInput: { command: ['npm', 'test'] } }),
      update('1', { content: prints('```console\none\n```') }),
      update('1', { content: prints('```console\none\ntwo\n```'), status: 'failed' }),
    ],
    ['command error: npm test > one\ntwo'],
  ],
  [
    'joins output that is reported in pieces',
    [
      call('1', { kind: 'execute', rawInput: { command: 'make' } }),
      update('1', { _meta: { terminal_output_delta: { data: 'one\n' } } }),
      update('1', { _meta: { terminal_output_delta: { data: 'two\n' } } }),
      update('1', { status: 'completed', _meta: { terminal_exit: { exit_code: 0 } } }),
    ],
    ['command success: make > one\ntwo\n'],
  ],
  [
    'shows output only once if the full output follows its pieces',
    [
      call('1', { kind: 'execute', rawInput: { command: 'make' } }),
      update('1', { _meta: { terminal_output_delta: { data: 'one\n' } } }),
      update('1', { _meta: { terminal_output: { data: 'Exit code 2\none\ntwo' } } }),
      update('1', { status: 'failed', _meta: { terminal_exit: { exit_code: 2 } } }),
    ],
    ['command error: make > one\ntwo'],
  ],
  [
    'shows terminal output that arrives before its tool call names the terminal',
    [
      call('1', { kind: 'execute', rawInput: { command: 'make' } }),
      ['t', 'early '],
      update('1', { content: [{ type: 'terminal', terminalId: 't' }] }),
      ['t', 'late'],
      update('1', { status: 'completed' }),
    ],
    ['command success: make > early late'],
  ],
  [
    'marks a tool call that never ended as failed',
    [
      call('1', { kind: 'search', title: 'First', status: 'completed' }),
      call('2', { kind: 'search', title: 'Second' }),
    ],
    ['tool_call success: First', 'tool_call error: Second'],
  ],
  [
    'shows that an MCP server did not start',
    [
      call('mcp_startup.notes.1', {
        title: 'mcp__notes__startup',
        status: 'failed',
        content: prints('[forwarded startup error] MCP server `notes` failed to start: gone'),
      }),
    ],
    ['error: MCP server `notes` failed to start: gone'],
  ],
])('%s', (_name, reports, lines) => {
  expect(readTurns([reports])).toEqual(lines)
})

// The end of the first turn closes the call as failed but keeps it under its id. In the second
// turn, the mapper ignores `in_progress`, because a past call must not look busy again, and then
// adds the output and the end to the same item. So one line is expected and not two.
it('updates a tool call whose result arrives after the end of its turn', () => {
  const turns = [[call('1', { kind: 'execute', rawInput: { command: 'make' } })]]
  const late = [
    update('1', { status: 'in_progress' }),
    update('1', { status: 'failed', rawOutput: 'Killed' }),
  ]
  expect(readTurns([...turns, late])).toEqual(['command error: make > Killed'])
})

// Some agents report a call as completed after any answer, even a refusal.
it.each(['failed', 'completed'] as const)(
  'keeps the details of a call that the user rejected if the agent reports it as %s',
  (status) => {
    // The diff comes from the question, and the text for the model comes with the result. After
    // `refuse`, the mapper reduces the result to its id and status and turns `completed` into
    // `failed`, so the text can't replace the diff.
    const mapper = createUpdateMapper('t')
    const edit = { path: 'a', oldText: 'old', newText: 'new' }
    mapper.map(call('1', { kind: 'edit', rawInput: { file: 'a' } }))
    mapper.mapQuestion({ toolCallId: '1', content: [{ type: 'diff', ...edit }], rawInput: { patch: '…' } })
    mapper.refuse('1')
    const events = mapper.map(update('1', { status, content: prints('Do not try again.') }))
    // The array has to match in length too, so this also checks that the refusal's text causes no
    // further event.
    expect(events).toMatchObject([
      {
        type: 'item.completed',
        payload: { status: 'error', wasCancelled: true, changes: [{ path: 'a' }], linesAdded: 1 },
      },
    ])
  },
)

// The mapper finds the call by its id and merges the question into the stored state, so every
// detail has to come from the earlier report.
it('adds the known details to a permission request that contains only the id of its call', () => {
  const mapper = createUpdateMapper('t')
  mapper.map(call('1', { kind: 'delete', title: 'Delete cart.ts', rawInput: { path: 'cart.ts' } }))
  expect(mapper.withKnown({ toolCallId: '1' })).toMatchObject({
    toolCallId: '1',
    kind: 'delete',
    title: 'Delete cart.ts',
    rawInput: { path: 'cart.ts' },
  })
})

// For the input, `withKnown` puts the question's fields over those of the call. Fields that the
// question lacks, here `workdir`, stay.
it('adds the folder of a command to a permission request that leaves it out', () => {
  const mapper = createUpdateMapper('t')
  mapper.map(call('1', { kind: 'execute', rawInput: { command: 'rm -rf data', workdir: '/srv' } }))
  const question = { toolCallId: '1', rawInput: { command: 'rm -rf data' } }
  mapper.mapQuestion(question)
  expect(mapper.withKnown(question).rawInput).toEqual({ command: 'rm -rf data', workdir: '/srv' })
})

// `endTurn` keeps the finished call in the mapper for late results, so the old `ls` call is still
// stored under id 1 when the question arrives.
it("doesn't mix up a permission request with an earlier turn's call that has the same id", () => {
  const mapper = createUpdateMapper('t')
  const rawInput = { command: 'ls', workdir: '/srv' }
  mapper.map(call('1', { kind: 'execute', status: 'completed', rawInput }))
  mapper.endTurn({ kind: 'completed' })
  const question = { toolCallId: '1', kind: 'execute' as const, rawInput: { command: 'rm -rf data' } }
  const started = { type: 'item.started', payload: { command: 'rm -rf data' } }
  // This has to run before `withKnown`. It sees that the stored call is past and done, and
  // replaces it with a new one. Until then, `withKnown` would still find the old call and add its
  // folder `/srv` to the new command.
  expect(mapper.mapQuestion(question)).toMatchObject([started])
  expect(mapper.withKnown(question).rawInput).toEqual({ command: 'rm -rf data' })
})

// The kind "other" says less than the kind already known, so `mapQuestion` prefers the stored one.
// Without that, the merge would take "other" from the question.
it('keeps the kind of a call if its permission request has only the kind "other"', () => {
  const mapper = createUpdateMapper('t')
  mapper.map(call('1', { kind: 'read', rawInput: { filePath: '/etc/hosts' } }))
  mapper.mapQuestion({ toolCallId: '1', kind: 'other', title: '/etc', rawInput: { parentDir: '/etc' } })
  expect(mapper.map(update('1', { status: 'completed' }))).toMatchObject([{ payload: { kind: 'read' } }])
})

it('distinguishes calls that the user stopped from calls that failed', () => {
  const mapper = createUpdateMapper('t')
  const run = (id: string) => mapper.map(call(id, { kind: 'execute', rawInput: { command: 'make' } }))
  // Returns one entry for each ended call. `[undefined]` therefore means that a call ended without
  // being cancelled, while `[]` would mean that no call ended.
  const ends = (events: RuntimeEvent[]) =>
    events.flatMap((event) => (event.type === 'item.completed' ? event.payload?.wasCancelled : []))
  run('1')
  run('2')
  mapper.stopping('cancelled')
  expect(ends(mapper.map(update('1', { status: 'failed' })))).toEqual([true])
  // Call 2 has reported no end, so the end of the turn closes it. Call 1 is already done and must
  // not be closed a second time, which would give two entries.
  expect(ends(mapper.endTurn({ kind: 'cancelled' }))).toEqual([true])
  // The end of the turn has cleared the stop, so a failure in the next turn counts as a real one
  // again.
  run('3')
  expect(ends(mapper.map(update('3', { status: 'failed' })))).toEqual([undefined])
  run('4')
  // Nobody has called `stopping` here. The outcome alone is enough to mark the open call as
  // cancelled.
  expect(ends(mapper.endTurn({ kind: 'cancelled' }))).toEqual([true])
  mapper.map(call('5', { kind: 'think', rawInput: { subagent_type: 'general', prompt: 'Look' } }))
  mapper.stopping('cancelled')
  const [helper] = mapper.map(update('5', { status: 'failed' }))
  expect(helper).toMatchObject({ payload: { subAgentStatus: 'cancelled' } })
})

// The update has no status, so it can't count as a refusal. The note is dropped because the agent
// was told to stop before and the text begins like the note.
it("removes Claude's note for the model from the output of a stopped command", () => {
  const mapper = createUpdateMapper('t')
  mapper.map(call('1', { kind: 'execute', rawInput: { command: 'make' } }))
  const note = "The user doesn't want to proceed with this tool use. STOP what you are doing."
  mapper.stopping('cancelled')
  expect(mapper.map(update('1', { _meta: { terminal_output_delta: { data: note } } }))).toEqual([])
})

// OpenCode reports a killed command as completed, whatever the reason.
it.each([
  ['the user stopped it', 'User aborted the command', true, 'one\n'],
  ['it took too long', 'terminated after 9 ms.', undefined, 'one\n\nterminated after 9 ms.'],
])('shows that a command was killed because %s', (_name, reason, wasCancelled, shown) => {
  const mapper = createUpdateMapper('t')
  mapper.map(call('1', { kind: 'execute', rawInput: { command: 'make' } }))
  const output = `one\n\n\n<shell_metadata>\n${reason}\n</shell_metadata>`
  const rawOutput = { output, metadata: { exit: null } }
  // The output is sent before the end of the call, so the order of the two events is fixed.
  const [printed, end] = mapper.map(update('1', { status: 'completed', rawOutput }))
  expect(printed).toMatchObject({ delta: shown })
  expect(end).toMatchObject({ type: 'item.completed', payload: { status: 'error' } })
  // The check of the type gives access to the payload. For any other type it would yield `false`,
  // which equals neither of the expected values `true` and `undefined`.
  expect(end?.type === 'item.completed' && end.payload?.wasCancelled).toBe(wasCancelled)
})

it("marks a failed call as cancelled if Claude's output says that the user rejected it", () => {
  const mapper = createUpdateMapper('t')
  mapper.map(call('1', { title: 'ExitPlanMode', rawInput: { plan: '1. Bake' } }))
  // The note is inside a code fence here, which the mapper has to accept in front of the sentence.
  const text = "```\nThe user doesn't want to proceed with this tool use. STOP what you are doing.\n```"
  const content = [{ type: 'content' as const, content: { type: 'text' as const, text } }]
  const [end] = mapper.map(update('1', { status: 'failed', content }))
  expect(end).toMatchObject({ type: 'item.completed', payload: { status: 'error', wasCancelled: true } })
  // `refuse` wasn't called, so the text of the failed update is the sole sign of the refusal. Once
  // recognized, it must not show up as the call's result.
  expect(JSON.stringify(end)).not.toContain('STOP')
})

it("shows an approved plan with the user's edits", () => {
  const mapper = createUpdateMapper('t')
  const planFilePath = '/plans/bake.md'
  mapper.map(call('1', { kind: 'switch_mode', rawInput: { plan: 'Bake rye', planFilePath } }))
  const toolResponse = { plan: 'Bake spelt', isAgent: false, filePath: planFilePath }
  // This update has neither a status nor any other visible field. The mapper would skip it as no
  // news if it didn't look for an accepted plan in `_meta`.
  mapper.map(update('1', { _meta: { claudeCode: { toolName: 'ExitPlanMode', toolResponse } } }))
  const [end] = mapper.map(update('1', { status: 'completed' }))
  expect(end).toMatchObject({ payload: { args: { plan: 'Bake spelt', planFilePath } } })
})

// A message is emptied but not deleted, so the first row expects `agent: ` without text. In the
// second row, the answer also begins with "API Error: ", but stays, because the failure doesn't
// contain it and says nothing about a lost login.
it.each([
  ['API Error: 400 No', ['agent: ']],
  ['Something else', ['agent: API Error: 400 No']],
])(
  `shows an answer only if it doesn't repeat the error: answer "API Error: 400 No", error "%s"`,
  (failure, lines) => {
    const histories = createHistories(openStore(':memory:'))
    const mapper = createUpdateMapper('t')
    const events = [says('API Error: '), says('400 No')].flatMap((sent) => mapper.map(sent))
    histories.apply('t', [...events, ...mapper.endTurn({ kind: 'failed', message: failure, told: failure })])
    expect([...histories.items.backwards('t')].map(({ item }) => toLine(item))).toEqual(lines)
  },
)

// Timeline items have random ids that differ from those of the tool calls. So the expected parent
// is read from the event that started the helper and not written as '1'.
it('puts the steps of a helper under the call that started it', () => {
  const mapper = createUpdateMapper('t')
  const [helper] = mapper.map(call('1', { title: 'Look' }))
  const step = mapper.map(call('2', { _meta: { claudeCode: { parentToolUseId: '1' } } }))
  expect(step).toMatchObject([{ parentItemId: (helper as { itemId: string }).itemId }])
})

// Sort reports its own end after the stop, while Count is still running when the turn ends. Both
// must get the same result, even though Sort gives `cancelled` as its reason. The sub-agent's own
// event comes last, hence `at(-1)`.
it('marks sub-agents as interrupted when the host stops', () => {
  const mapper = createUpdateMapper('t')
  const reports = (sessionId: string, state: SubagentUpdate['state']) =>
    mapper.map({ sessionUpdate: 'subagent_update', sessionId, title: sessionId, state })
  reports('Count', { state: 'running' })
  reports('Sort', { state: 'running' })
  mapper.stopping('interrupted')
  const interrupted = { payload: { subAgentStatus: 'failed', wasInterrupted: true } }
  expect(reports('Sort', { state: 'idle', stopReason: 'cancelled' }).at(-1)).toMatchObject(interrupted)
  expect(mapper.endTurn({ kind: 'interrupted' }).at(-1)).toMatchObject(interrupted)
})

// The sub-agents start in the opposite order of the questions, so that matching by order would mix
// them up. The mapper compares the title with the call's `description` instead.
it('shows a sub-agent only once if Claude asked for permission to start it', () => {
  const mapper = createUpdateMapper('t')
  const histories = createHistories(openStore(':memory:'))
  const rawInput = { subagent_type: 'general', description: 'Count', prompt: 'Count the files' }
  const reports = (title: string, state: object) =>
    mapper.map({ sessionUpdate: 'subagent_update', sessionId: title, title, state } as SessionUpdate)
  // The entries are evaluated from top to bottom, so the mapper sees the reports in this order.
  // After Count has started, it reports its own progress, and the result "It told nothing." of
  // call 1 is ignored.
  const events = [
    mapper.mapQuestion({ toolCallId: '1', kind: 'think', rawInput }, 't'),
    mapper.mapQuestion(
      { toolCallId: '2', kind: 'think', rawInput: { ...rawInput, description: 'Sort' } },
      't',
    ),
    reports('Sort', { state: 'running' }),
    reports('Count', { state: 'running' }),
    mapper.map(says('Ten'), 'Count'),
    mapper.map(update('1', { status: 'completed', rawOutput: 'It told nothing.' })),
    reports('Count', { state: 'idle', stopReason: 'end_turn' }),
  ]
  histories.apply('t', events.flat())
  const items = [...histories.items.backwards('t')].map(({ item }) => item).reverse()
  // Three items prove that neither sub-agent got a second one. Sort stays `running` because no
  // turn is ended here.
  expect(items).toMatchObject([
    { payload: { title: 'Count', status: 'success', subAgentStatus: 'completed' } },
    { payload: { title: 'Sort', subAgentStatus: 'running' } },
    { parentItemId: items[0]!.id, streams: { assistant_text: 'Ten' } },
  ])
})

it("shows the messages between a sub-agent and its own helper as the helper's task and result", () => {
  const mapper = createUpdateMapper('t')
  const histories = createHistories(openStore(':memory:'))
  const begins = (sessionId: string, parent?: string) =>
    mapper.map({ sessionUpdate: 'subagent_update', sessionId, title: sessionId }, parent)
  // The text also serves as the message's id, so sending the same text twice repeats the same
  // message.
  const tells = (from: string, to: string, text: string) =>
    mapper.map({
      sessionUpdate: 'session_message',
      messageId: text,
      senderSessionId: from,
      recipientSessionId: to,
      content: [{ type: 'text', text }],
    })
  histories.apply('t', [...begins('lead'), ...begins('helper', 'lead')])
  histories.apply('t', tells('t', 'lead', 'Ask'))
  // Both the sender and the recipient report the message, which must not show twice.
  for (const _side of ['lead', 'helper']) histories.apply('t', tells('lead', 'helper', 'Look'))
  histories.apply(
    't',
    tells('helper', 'lead', '<tools-used-before-summary>Bash</tools-used-before-summary>\n\nFound'),
  )
  // The order stays newest first here, so the helper comes before the lead that started it.
  const items = [...histories.items.backwards('t')].map(({ item }) => item.payload)
  expect(items).toMatchObject([
    { title: 'helper', args: { prompt: 'Look' }, result: 'Found' },
    { title: 'lead' },
  ])
  // What the helper tells the lead is the helper's result. It must not appear as a result of the
  // lead, which has reported nothing to the thread itself.
  expect(items[1]).not.toHaveProperty('result')
})

// A new `tool_call` with the id of a past call gets an item of its own. Otherwise, the second
// search would overwrite the first.
it('keeps the calls of two turns apart even if they have the same id', () => {
  const turn = (title: string) => [call('1', { kind: 'search', title, status: 'completed' })]
  expect(readTurns([turn('First'), turn('Second')])).toEqual([
    'tool_call success: First',
    'tool_call success: Second',
  ])
})

/**
 * Session updates are objects and not arrays, so `Array.isArray` can tell the two forms apart.
 */
type Report = SessionUpdate | [terminal: string, text: string]

/**
 * All turns share one mapper and one history, so cases can check what the mapper remembers after a
 * turn. Each turn ends as `completed`, but calls that are still open then get the status `error`.
 */
function readTurns(turns: readonly (readonly Report[])[]): string[] {
  const histories = createHistories(openStore(':memory:'))
  const mapper = createUpdateMapper('t')
  for (const reports of turns) {
    for (const report of reports) {
      histories.apply('t', Array.isArray(report) ? mapper.terminalOutput(...report) : mapper.map(report))
    }
    histories.apply('t', mapper.endTurn({ kind: 'completed' }))
  }
  // The history is read from the newest item to the oldest, so the lines are reversed into the
  // order of the timeline.
  return [...histories.items.backwards('t')].map(({ item }) => toLine(item)).reverse()
}

it('combines consecutive images into one message, up to the size limit', () => {
  const shows = (length: number): SessionUpdate => ({
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'image', mimeType: 'image/png', data: 'A'.repeat(length) },
  })
  const mapper = createUpdateMapper('t')
  const histories = createHistories(openStore(':memory:'))
  // The text "And" ends the first pair of images. The next two have data URLs of 26 and 4,000,022
  // characters, together 4,000,048, which is within the limit of 6,000,000. The last one would
  // raise this to 8,000,070, so it starts a new message.
  const updates = [shows(4), shows(4), says('And'), shows(4), shows(4_000_000), shows(4_000_000)]
  histories.apply('t', [
    ...updates.flatMap((sent) => mapper.map(sent)),
    ...mapper.endTurn({ kind: 'completed' }),
  ])
  const items = [...histories.items.backwards('t')].map(({ item }) => item).reverse()
  // `undefined` stands for the text message, whose payload has no `content`.
  expect(items.map(({ payload }) => (payload.content as unknown[] | undefined)?.length)).toEqual([
    2,
    undefined,
    2,
    1,
  ])
  // Each new message completes the one before it, and the end of the turn completes the last.
  expect(items.every(({ state }) => state === 'completed')).toBe(true)
})
