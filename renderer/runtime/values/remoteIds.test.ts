/*
 * Checks how ids, mentions and times from a paired host are converted for this window, and how
 * mentions are turned into text for local agents. The conversions are pure except for the clock of
 * a host, which `hostClockOf` keeps per connection key. The clock test therefore uses a key of its
 * own, "slow", and depends on the order of its steps.
 */
import { expect, it } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { hostClockOf, toOwnIso } from '../connections/hostClocks.ts'
import {
  localizeThreadMentions,
  parseRemoteEntityId,
  projectRemoteThread,
  projectRemoteThreadEvent,
  remoteThreadId,
} from './remoteIds.ts'

it.each([
  ['remote:d1:thread:t1', { desktopId: 'd1', remoteId: 't1' }],
  ['remote:d1:thread:a:thread:b', { desktopId: 'd1', remoteId: 'a:thread:b' }],
])('reads the thread id %s as %j', (id, owner) => {
  // The first `:thread:` after the prefix ends the host's key, so a later one stays part of the
  // remote id, as in `a:thread:b`.
  expect(parseRemoteEntityId(id, 'thread')).toEqual(owner)
})

// In order: an empty host key, an empty remote id, an id of the other kind, and an id without the
// prefix.
it.each(['remote::thread:t1', 'remote:d1:thread:', 'remote:d1:project:p1', 't1'])(
  "does not read %s as the id of a paired host's thread",
  (id) => {
    expect(parseRemoteEntityId(id, 'thread')).toBeUndefined()
  },
)

const mention = (threadId: string) => ({ kind: 'thread' as const, threadId, title: 'Fix' })
const local = remoteThreadId('mac', 't1')

// A mention that already names a host, such as `pc`, must stay as it is. Prefixing it again would
// point to a thread of `mac`. Values of an unexpected form, such as `null` or `7`, must pass
// through.
it.each([
  [
    'batches of events',
    {
      type: 'thread-runtime-events-multi',
      batches: [{ threadId: 't1', events: [{ threadId: 't1' }] }, null],
    },
    { batches: [{ threadId: local, events: [{ threadId: local }] }, null] },
  ],
  [
    'a message with mentions',
    {
      type: 'thread-runtime-event',
      threadId: 't1',
      event: { threadId: 't1', payload: { content: [mention('t2'), mention(remoteThreadId('pc', 't3'))] } },
    },
    {
      threadId: local,
      event: {
        threadId: local,
        payload: { content: [mention(remoteThreadId('mac', 't2')), mention(remoteThreadId('pc', 't3'))] },
      },
    },
  ],
  [
    'a queued prompt',
    { type: 'thread-follow-up-queue', threadId: 't1', queue: { items: [{ segments: [mention('t2')] }, {}] } },
    { threadId: local, queue: { items: [{ segments: [mention(remoteThreadId('mac', 't2'))] }, {}] } },
  ],
  [
    'a thread state',
    { type: 'thread-state', threadId: 't1', status: 'idle' },
    { threadId: local, status: 'idle' },
  ],
  [
    'a malformed event',
    { type: 'thread-runtime-events', threadId: 't1', events: 7 },
    { threadId: local, events: 7 },
  ],
])("converts a paired host's ids to those of this window in %s", (_case, event, projected) => {
  // The rows leave out `type`, which every conversion must keep.
  expect(projectRemoteThreadEvent('mac', event)).toEqual({ type: event.type, ...projected })
})

it("replaces mentions of other hosts' threads with their titles for local agents", () => {
  const segments = [mention('t2'), mention(remoteThreadId('mac', 't3'))]
  expect(localizeThreadMentions({ id: 't1' }, segments)).toEqual([
    mention('t2'),
    { kind: 'text', content: '@Fix' },
  ])
  // A thread of a paired host gets the very same array back, hence `toBe`.
  expect(localizeThreadMentions({ id: local }, segments)).toBe(segments)
})

it("converts the start of a running turn to the local time if the host's clock is wrong", () => {
  const minuteAgo = Date.now() - 60_000
  const threadOf = (startedAt: number) =>
    projectRemoteThread('slow', {
      id: 't',
      projectId: 'p',
      activeTurnStartedAt: new Date(startedAt).toISOString(),
    } as Thread)
  // Nothing has been noted for this host yet, so the time is unchanged. This must run before the
  // first `note`.
  expect(Date.parse(threadOf(minuteAgo).activeTurnStartedAt!)).toBe(minuteAgo)
  // The host's clock now runs ten minutes behind.
  hostClockOf('slow').note(new Date(Date.now() - 600_000).toUTCString())
  const shown = Date.parse(threadOf(minuteAgo - 600_000).activeTurnStartedAt!)
  // `toUTCString` drops the milliseconds, so the result can't be exact.
  expect(Math.abs(shown - minuteAgo)).toBeLessThan(2000)
  // `toOwnIso` has to convert other times of the host in the same way as the start of a turn.
  const updatedAt = new Date(minuteAgo - 600_000).toISOString()
  expect(toOwnIso('slow', updatedAt)).toBe(threadOf(minuteAgo - 600_000).activeTurnStartedAt)
  // The `Date` header has a resolution of one second, so a small difference must not change the result.
  hostClockOf('slow').note(new Date(Date.now() - 601_000).toUTCString())
  expect(Date.parse(threadOf(minuteAgo - 600_000).activeTurnStartedAt!)).toBe(shown)
})
