/*
 * Checks how the events of a thread become the rows of its timeline: which items stand alone,
 * which steps are collected in groups and which are left out. Each test plays events into a state,
 * selects the entries of thread 't' and compares them as a compact string. All tests use the same
 * thread id, so each one clears the thread's caches before it selects anything.
 */
import { expect, it } from 'vitest'
import type { RuntimeEvent, RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { done, play, say, start, threadState, update, whole } from '../items/testEvents.ts'
import { forgetThreadRuntimeCaches } from './projectionCache.ts'
import { selectChildTimelineEntries, selectTimelineEntries } from './selectTimelineEntries.ts'
import type { TimelineEntry } from './timelineEntries.ts'

/**
 * Formats rows as "a [b c] (d)", where a is a single item, [b c] a group of steps, and (d) a group of images.
 */
const rows = (entries: readonly TimelineEntry[]) =>
  entries
    .map((entry) => {
      if (entry.kind === 'item') return entry.id
      const ids = entry.itemIds.join(' ')
      return entry.kind === 'image_group' ? `(${ids})` : `[${ids}]`
    })
    .join(' ')

/**
 * Each character of ids becomes a tool call of its own, so 'bcd' makes three steps, and ids here
 * must be one character long.
 */
const steps = (ids: string, payload: RuntimePayload = { name: 'Read' }) =>
  ids.split('').flatMap((id) => whole(id, 'tool_call', payload))
const shot = { name: 'screenshot', images: ['data:image/png;base64,iVBORw0KGgo='] }
const answer = (id: string, text = 'Done') => [start(id, 'assistant_message'), say(id, text), done(id)]
/**
 * Used both in the user's message and in the step that reads it, for the case where a step returns
 * an image that the thread already shows.
 */
const attachment = '/home/.quorvane/attachments/a.png'

// The expected strings show where groups break. A failed step or a sub-agent splits the steps
// around it into two groups, and a step left alone between breaks is a plain item without
// brackets. In the sub-agent case, s counts as one because x names it as its parent.
it.each<[string, RuntimeEvent[], string]>([
  [
    'groups the steps between messages',
    [...answer('a'), ...steps('bcd'), ...answer('e'), ...steps('f')],
    'a [b c d] e f',
  ],
  [
    'includes reasoning in a group of steps',
    [...steps('a'), start('r', 'reasoning'), ...steps('b')],
    '[a r b]',
  ],
  [
    'shows a failed step outside the groups',
    [
      ...steps('ab'),
      ...whole('c', 'command_execution', { exitCode: 1 }),
      ...steps('de'),
      ...steps('f', { name: 'Read', status: 'error' }),
    ],
    '[a b] c [d e] f',
  ],
  [
    'shows a sub-agent outside the groups, and without its steps',
    [
      ...steps('ab'),
      start('s', 'tool_call', { name: 'run' }),
      start('x', 'tool_call', { name: 'Read' }, 's'),
      ...steps('cd'),
    ],
    '[a b] s [c d]',
  ],
  [
    'groups images separately from other steps',
    [...steps('ab'), ...steps('c', shot), ...steps('de', shot), ...steps('f')],
    '[a b] (c d e) f',
  ],
  [
    'groups an image that is still being generated with other images',
    [...steps('a', shot), start('b', 'tool_call', { name: 'generate_image' }), ...steps('c')],
    '(a b) c',
  ],
  [
    'groups a read of an attached image with other steps',
    [
      start('u', 'user_message', { content: [{ kind: 'image', path: attachment, source: 'attachment' }] }),
      ...steps('ab', { ...shot, name: 'Read', kind: 'read', args: { path: attachment } }),
    ],
    'u [a b]',
  ],
  [
    'omits empty messages and items that docks show',
    [
      ...whole('e', 'error'),
      ...whole('g', 'goal'),
      ...answer('a', ' '),
      ...whole('q', 'tool_call', { name: 'AskUserQuestion' }),
      ...whole('l', 'mcp_tool_call', { name: 'mcp__crossagents__spawn_agent' }),
      ...answer('b'),
    ],
    'b',
  ],
  [
    'shows answered questions unless they are empty',
    [
      ...whole('q', 'question_answer'),
      start('r', 'question_answer'),
      ...whole('s', 'question_answer', { questions: [] }),
    ],
    'q',
  ],
  ['shows a message that has no text yet', [start('a', 'assistant_message')], 'a'],
])('%s', (_name, events, expected) => {
  // Without this, a case could get rows that were cached for the case before it.
  forgetThreadRuntimeCaches('t')
  expect(rows(selectTimelineEntries(play(threadState(), events), 't'))).toBe(expected)
})

it('adds a new step to the last group without changing the rows before it', () => {
  forgetThreadRuntimeCaches('t')
  let state = play(threadState(), [...answer('a'), ...steps('bc')])
  const before = selectTimelineEntries(state, 't')
  state = play(state, [say('a', 'more')], [update('b', { status: 'success' })])
  // Compares identity, not content: more text in a message and a new status of a step don't change
  // the rows, so the selector must return the very same array.
  expect(selectTimelineEntries(state, 't')).toBe(before)
  state = play(state, steps('d'))
  const after = selectTimelineEntries(state, 't')
  expect(rows(after)).toBe('a [b c d]')
  // The untouched first row must be the same object. The group has gained d, so only its id has to
  // stay the same.
  expect([after[0] === before[0], after[1]!.id === before[1]!.id]).toEqual([true, true])
})

it('lists the steps of a sub-agent separately, and leaves out a plan that the dock shows', () => {
  forgetThreadRuntimeCaches('t')
  // The last argument names the parent step, which makes these items children of s.
  const child = (id: string) => start(id, 'tool_call', { name: 'Read' }, 's')
  const plan = { steps: [{ step: 'Look', status: 'pending' }] }
  const state = play(threadState(), [...steps('s'), child('x'), child('y'), start('p', 'plan', plan)])
  expect(rows(selectChildTimelineEntries(state, 't', 's'))).toBe('[x y]')
  // The plan is a row by default and disappears when its id is passed as the third argument. The
  // children x and y appear in neither result.
  expect([rows(selectTimelineEntries(state, 't')), rows(selectTimelineEntries(state, 't', 'p'))]).toEqual([
    's p',
    's',
  ])
})
