/*
 * Checks the selectors that read the end of a timeline, using small hand-built timelines instead
 * of the app's store. `timeline` turns short entries into items, and `errorsOf` runs the error
 * selector on them for a thread called 't'. The first group covers which errors are shown, how
 * they combine with the thread's own failure, and which of them ask for a sign-in. The last table
 * covers when a message can be sent again.
 */
import { describe, expect, it } from 'vitest'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import {
  isAuthenticationFailure,
  selectErrorDockStates,
  selectPastFailure,
  statusErrorDockState,
  withStatusError,
} from './errorDockStates.ts'
import { findResendCandidate } from './findResendCandidate.ts'

/* How the last items of a thread's timeline affect its composer and the panels above it. */

type Entry = [type: string, payload?: RuntimeItem['payload'], streams?: RuntimeItem['streams']]

/**
 * Ids follow the position in the list, starting at 'i0'. The expected `sourceItemId` values below
 * rely on this, so inserting an entry shifts them.
 */
function timeline(...entries: Entry[]) {
  const items = entries.map(([type, payload = {}, streams = {}], index): RuntimeItem => ({
    id: `i${index}`,
    type,
    state: 'completed',
    payload,
    streams,
  }))
  return { ids: items.map(({ id }) => id), items: Object.fromEntries(items.map((item) => [item.id, item])) }
}

const user = (text: string, more = {}): Entry => [
  'user_message',
  { content: [{ kind: 'text', text }], ...more },
]
const error = (message: string, more = {}): Entry => ['error', { message, ...more }]

function errorsOf(...entries: Entry[]) {
  const { ids, items } = timeline(...entries)
  return selectErrorDockStates(
    { runtimeItemIdsByThread: { t: ids }, runtimeItemsByIdByThread: { t: items } },
    't',
  )
}

describe('the error docks', () => {
  // 'Old' precedes the message and the blank i5 says nothing, so neither is shown. The texts of i3
  // and i4 are equal once trimmed, and the later item stands for both. For the repeated warning it
  // is the earlier one, i2.
  it('show the errors and warnings since the last message, each only once', () => {
    expect(
      errorsOf(
        error('Old'),
        user('Go'),
        error('Slow', { severity: 'warning' }),
        error(' Down '),
        error('Down'),
        error(' '),
        error('Slow', { severity: 'warning' }),
      ),
    ).toEqual([
      { sourceItemId: 'i2', message: 'Slow', severity: 'warning' },
      { sourceItemId: 'i4', message: 'Down' },
    ])
  })

  it('move earlier errors into the conversation after the next message, each only once', () => {
    const { ids, items } = timeline(user('Go'), error('Down'), error('Down'), user('Again'), error('Gone'))
    const state = { runtimeItemIdsByThread: { t: ids }, runtimeItemsByIdByThread: { t: items } }
    // Asks for each item in turn whether the conversation should show it as a past failure. Of the
    // two equal errors only i2 answers, and i4 doesn't, because it is still in the dock.
    const told = ids.flatMap((id) => selectPastFailure(state, 't', id)?.sourceItemId ?? [])
    expect([told, selectErrorDockStates(state, 't').map(({ message }) => message)]).toEqual([
      ['i2'],
      ['Gone'],
    ])
  })

  // `isUnsent: false` marks a message that was sent again, and `true` one that is still unsent. In
  // the first case 'No folder' is hidden although a warning stands before it. In the second,
  // 'Down' stays because the agent has run a command since.
  it('hide the error of an unsent message once the message is sent again, but show later errors', () => {
    const again = user('Go', { isUnsent: false })
    expect(errorsOf(again, error('Slow', { severity: 'warning' }), error('No folder'))).toMatchObject([
      { message: 'Slow' },
    ])
    expect(errorsOf(again, error('No folder'), ['command_execution'], error('Down'))).toMatchObject([
      { message: 'Down' },
    ])
    expect(errorsOf(user('Go', { isUnsent: true }), error('No folder'))).toMatchObject([
      { message: 'No folder' },
    ])
  })

  it('update a warning that changes, and hide it when it becomes empty', () => {
    const { ids, items } = timeline(user('Go'), error('Attempt 1', { severity: 'warning' }))
    // Replaces the payload of i1 under the same id, while the list of ids stays the same object. A
    // selector that noticed only new ids would keep showing 'Attempt 1'.
    const shown = (message: string) => {
      const changed = { ...items, i1: { ...items.i1!, payload: { message, severity: 'warning' } } }
      const state = { runtimeItemIdsByThread: { t: ids }, runtimeItemsByIdByThread: { t: changed } }
      return selectErrorDockStates(state, 't').map((entry) => entry.message)
    }
    expect(['Attempt 1', 'Attempt 2', ''].map(shown)).toEqual([['Attempt 1'], ['Attempt 2'], []])
  })

  // An empty `errorMessage` stands for a failure without details. It gets the general text only if
  // no real error is listed, and a warning doesn't count as one.
  it.each([
    ['add its error to the others', 'Gone', [error('Down')], ['Down', 'Gone']],
    ['show its error only once', 'Down', [error('Down')], ['Down']],
    ['add no general error if another error is shown', '', [error('Down')], ['Down']],
    [
      'add a general error if only a warning is shown',
      '',
      [error('Slow', { severity: 'warning' })],
      ['Slow', 'The agent stopped with an error.'],
    ],
  ])('for a thread that has failed, %s', (_case, errorMessage, entries, shown) => {
    const all = withStatusError(errorsOf(...entries), statusErrorDockState({ status: 'error', errorMessage }))
    expect(all.map(({ message }) => message)).toEqual(shown)
  })

  // "knot logged in" contains "not logged in", so a plain substring search would fail here. A 401
  // that an MCP server answered doesn't concern the agent's own sign-in.
  it.each([
    ['ask', 'Error: Not Logged In.'],
    ['ask', 'API Error: 401 {}'],
    ['ask', 'Your access token could not be refreshed. Please log out and sign in again.'],
    ['do not ask', 'The knot logged in the file'],
    ['do not ask', 'The MCP server "tickets" answered 401 Unauthorized.'],
  ])('%s the user to sign in after the error %j', (asks, message) => {
    expect(isAuthenticationFailure(message)).toBe(asks === 'ask')
  })
})

// The last column is the prompt that is offered again, or undefined if there must be no offer. An
// answer of only spaces counts as empty, while a single letter counts as a partial answer.
it.each<[string, Entry[], string | undefined]>([
  ['appears after an error', [user('Go'), error('Down')], 'Go'],
  ['appears after an empty answer', [user('Go'), ['assistant_message', {}, { assistant_text: ' ' }]], 'Go'],
  ['appears after the goal was cleared', [user('Go'), ['goal', { action: 'cleared' }]], 'Go'],
  [
    'appears after a message that starts no turn',
    [user('Go'), user('By the way', { turnIndependent: true })],
    'Go',
  ],
  [
    'does not appear after a partial answer',
    [user('Go'), ['assistant_message', {}, { assistant_text: 'I' }], error('Down')],
    undefined,
  ],
  ['does not appear after the agent ran a command', [user('Go'), ['command_execution']], undefined],
])('the offer to send a message again %s', (_name, entries, prompt) => {
  const { ids, items } = timeline(...entries)
  expect(findResendCandidate(ids, items)).toMatchObject(
    prompt ? { kind: 'resend', prompt } : { kind: 'unavailable' },
  )
})
