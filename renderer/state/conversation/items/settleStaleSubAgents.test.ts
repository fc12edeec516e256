/*
 * Checks which running sub-agent calls `settleStaleSubAgents` ends under each set of options, and
 * what an ended call looks like. One list of calls, each differing in a single respect, is run
 * through all cases.
 */
import { afterEach, expect, it } from 'vitest'
import { forgetLiveCrossagentMarks, markLiveCrossagentItems } from './crossagentMarks.ts'
import { settleStaleSubAgents, type SettleOptions } from './settleStaleSubAgents.ts'
import { start } from './testEvents.ts'
import type { RuntimeItem } from './types.ts'

/**
 * By default a running sub-agent. `payload` is merged into the default payload, while `fields`
 * replaces whole fields of the item.
 */
const call = (id: string, payload: object, fields: Partial<RuntimeItem> = {}): RuntimeItem => ({
  id,
  type: 'tool_call',
  state: 'updated',
  payload: { name: 'Task', status: 'running', isSubAgent: true, ...payload },
  streams: {},
  ...fields,
})
const calls = [
  call('plain', { subAgentStatus: 'running' }),
  call('background', { subAgentBackground: true }),
  call('observed', {}, { observedLive: true }),
  call('other-agent', { isCrossagent: true, isSubAgent: undefined }),
  call('other-agent-live', { isCrossagent: true, isSubAgent: undefined }),
  call('done', { status: 'success' }, { state: 'completed' }),
  call('no-agent', { isSubAgent: undefined }),
]

// The marks outlive a test because they are kept in a module, so all of them are removed.
afterEach(() => forgetLiveCrossagentMarks(() => true))

it.each<[string, SettleOptions, string[]]>([
  ['a reload', {}, ['plain', 'observed', 'other-agent']],
  ['loading the history', { preserveObservedLive: true }, ['plain', 'other-agent']],
  ['the end of a session', { sessionEnded: true }, ['plain', 'background', 'observed', 'other-agent']],
  ['a reload that keeps agents of other providers', { preserveCrossagent: true }, ['plain', 'observed']],
  [
    'the end of all agents',
    { force: true },
    ['plain', 'background', 'observed', 'other-agent', 'other-agent-live'],
  ],
])("marks sub-agents as interrupted if they can't continue after %s", (_name, options, ended) => {
  // This call has the same fields as 'other-agent', so only the mark sets it apart. It survives
  // even the end of a session, and ends only with `force`.
  markLiveCrossagentItems('t', [start('other-agent-live', 'tool_call', { isCrossagent: true })])
  const before = Object.fromEntries(calls.map((item) => [item.id, item]))
  const after = settleStaleSubAgents('t', before, options)!
  // Compares by identity: an ended call must be a new object, and the others must remain the same
  // ones. 'done' and 'no-agent' therefore appear in no row.
  expect(Object.keys(after).filter((id) => after[id] !== before[id])).toEqual(ended)
  expect(after.plain).toMatchObject({
    state: 'completed',
    payload: {
      status: 'error',
      subAgentStatus: 'failed',
      result: { error: 'The sub-agent was interrupted.' },
    },
  })
})

it('returns null if no sub-agent was running', () => {
  // `calls[5]` is 'done'. Even `force` leaves a finished call alone, and null lets `settleThreads`
  // skip the thread.
  expect(settleStaleSubAgents('t', { done: calls[5]! }, { force: true })).toBe(null)
})
