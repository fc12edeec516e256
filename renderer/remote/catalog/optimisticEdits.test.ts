/*
 * Checks how an edit that is shown at once is reconciled with the result of its write and with the
 * lists that the host sends later. `edit` commits a patch and changes `shown`, `host` lets the
 * test decide when and how each write ends, and `receive` plays the part of a list arriving. The
 * edits still waiting for confirmation are in the store's `pendingByThreadId`. That record and
 * `shown` are shared by all helpers, so both are reset before each test.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { overlayOptimisticPatch, pickPatchedFields } from '../../state/app/pendingEdits.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { withPending } from '../../state/threads/pendingThread.ts'
import { commitOptimisticCatalogEdit } from './optimisticEdits.ts'

const row = testThread('a', { title: 'old', remoteServerId: 'desk' })
/** The thread as this window displays it. */
let shown: Thread

beforeEach(() => {
  useAppStore.setState({ pendingByThreadId: {} })
  shown = row
})

/** Creates a write whose result the test controls. */
function host() {
  const writes: { succeed: () => void; fail: (error: unknown) => void }[] = []
  const write = vi.fn(
    () =>
      new Promise<void>((resolve, reject) => {
        // An entry is added when a write starts, not when the edit is made. `writes[1]` therefore
        // exists only after the queue has moved on to the second write.
        writes.push({ succeed: () => resolve(), fail: reject })
      }),
  )
  return { write, writes }
}

/**
 * `updatedAt` is declared as generated by the host, so a differing value doesn't prevent
 * confirmation. In the first test, the edit sets `here`, and the confirming list replaces it with
 * `there`.
 */
function edit(patch: Partial<Thread>, write: () => Promise<unknown>, coalesceKey?: string) {
  return commitOptimisticCatalogEdit({
    kind: 'thread',
    row: shown,
    patch,
    serverGeneratedFields: ['updatedAt'],
    ...(coalesceKey && { coalesceKey }),
    apply: () => (shown = { ...shown, ...patch }),
    write,
    // Takes back only the fields of this patch, so that other fields edited in the meantime keep
    // their values.
    restore: (restored) => (shown = pickPatchedFields(shown, restored, patch)),
  })
}

/** Simulates that the host sends the thread in its list. */
function receive(fields: Partial<Thread> = {}) {
  // Lays the pending edits over the host's row and stores only those that are still unconfirmed.
  // Without arguments, the host's row is the original one, like a list created before the edit.
  const { pendingByThreadId: pending } = useAppStore.getState()
  const told = overlayOptimisticPatch(pending.a?.edits, { ...row, ...fields })
  useAppStore.setState({ pendingByThreadId: withPending(pending, 'a', { edits: told.edits }) })
  return (shown = told.row)
}

/**
 * A timer runs after all promise callbacks that are already due, which gives the queue time to
 * start its next write.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))
/**
 * States that the host did not carry out the change, so the edit can be reverted at once.
 */
const refusal = new RemoteRequestError('no', 409, 'refused', { requestMayHaveCommitted: false })

it("shows an edited title instead of the host's until the host has confirmed it", async () => {
  const { write, writes } = host()
  const renamed = edit({ title: 'new', updatedAt: 'here' }, write)
  expect(receive().title).toBe('new')
  writes[0]!.succeed()
  await renamed
  // A successful write alone doesn't end the edit, since this list with the title `old` may be
  // older than the write. Only a list containing `new` confirms it.
  expect(receive().title).toBe('new')
  expect(receive({ title: 'new', updatedAt: 'there' }).updatedAt).toBe('there')
  // The host has confirmed the new title, so later titles from the host are used again.
  expect(receive({ title: 'renamed elsewhere' }).title).toBe('renamed elsewhere')
})

it("adopts another device's newer change to the same field", async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { write, writes } = host()
  const starred = edit({ starred: true, updatedAt: 'here' }, write)
  writes[0]!.succeed()
  await starred
  // The host may have created this list before the change, so the list must not revert it.
  expect(receive({ done: true, starred: false })).toMatchObject({ done: true, starred: true })
  // No further list arrives here. The client itself falls back to the value that the host last
  // reported, once enough time has passed for that value not to be merely outdated.
  await vi.advanceTimersByTimeAsync(6000)
  expect(shown).toMatchObject({ done: true, starred: false })
  expect(useAppStore.getState().pendingByThreadId).toEqual({})
})

it('reverts only the edit that the host refuses', async () => {
  const { write, writes } = host()
  const starred = edit({ starred: true }, write)
  const renamed = edit({ title: 'new' }, write)
  writes[0]!.fail(refusal)
  await expect(starred).rejects.toBe(refusal)
  expect(shown).toMatchObject({ starred: false, title: 'new' })
  // The second write waits for the first, although they change different fields. It starts only
  // after the refusal has been processed.
  await settle()
  writes[1]!.succeed()
  await renamed
  expect(receive()).toMatchObject({ starred: false, title: 'new' })
})

it('keeps a later change of the same field when an earlier one is refused', async () => {
  const { write, writes } = host()
  const first = edit({ title: 'first' }, write)
  const second = edit({ title: 'second' }, write)
  expect(write).toHaveBeenCalledOnce()
  writes[0]!.fail(refusal)
  await expect(first).rejects.toBe(refusal)
  expect(shown.title).toBe('second')
  await settle()
  writes[1]!.fail(refusal)
  await expect(second).rejects.toBe(refusal)
  // The title returns to `old` and not to `first`, because the host refused that one too.
  expect(shown.title).toBe('old')
})

describe('when the answer was lost', () => {
  // The information that the host may have made the change is in the cause, not in the outer
  // error.
  const lost = new Error('unreachable', {
    cause: new RemoteRequestError('timeout', 0, 'timeout', { requestMayHaveCommitted: true }),
  })

  it.each(['new', 'old'])(
    'shows the edited title until the host\'s next list, and then the title "%s"',
    async (truth) => {
      const { write, writes } = host()
      const renamed = edit({ title: 'new' }, write)
      writes[0]!.fail(lost)
      await expect(renamed).rejects.toBe(lost)
      expect(shown.title).toBe('new')
      // With the outcome unknown, the next list decides immediately, whichever title it has. After
      // a successful write, by contrast, a differing list is ignored at first.
      expect(receive({ title: truth }).title).toBe(truth)
    },
  )
})

it('sends only the last of several waiting edits', async () => {
  const { write, writes } = host()
  const sent: string[] = []
  const rename = (title: string) =>
    edit(
      { title },
      () => {
        sent.push(title)
        return write()
      },
      'title',
    )
  // The write of `a` starts at once, while the other three wait under the same key. Only `abcd` is
  // sent for them, so its refusal rejects all three, and the title falls back to `a`, the last one
  // that the host accepted.
  const edits = Promise.allSettled(['a', 'ab', 'abc', 'abcd'].map(rename))
  writes[0]!.succeed()
  await settle()
  writes[1]!.fail(refusal)
  expect((await edits).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected', 'rejected'])
  expect([sent, shown.title]).toEqual([['a', 'abcd'], 'a'])
})

it('keeps an edit until the host confirms it, even if older lists differ', async () => {
  const { write, writes } = host()
  const renamed = edit({ title: 'new' }, write)
  // This list arrives while the write is still pending, and must not discard the edit.
  receive({ title: 'elsewhere' })
  writes[0]!.succeed()
  await renamed
  // The host may have created this list before the change, so the local title is kept for now.
  expect(receive({ title: 'elsewhere' }).title).toBe('new')
  expect(receive({ title: 'new' }).title).toBe('new')
  // The confirmed edit is gone from the store, so it can't cover later titles from the host.
  expect(useAppStore.getState().pendingByThreadId).toEqual({})
})

it("adopts the host's value if the host has not confirmed an edit within a minute", async () => {
  // Only the clock is faked and no timer is advanced, so the edit has to expire by comparing times
  // when a list arrives. After 61 seconds, the same list that was ignored before is accepted.
  vi.useFakeTimers({ toFake: ['Date'] })
  await edit({ title: 'new' }, async () => undefined)
  expect(receive({ title: 'renamed elsewhere' }).title).toBe('new')
  vi.setSystemTime(Date.now() + 61_000)
  expect(receive({ title: 'renamed elsewhere' }).title).toBe('renamed elsewhere')
  vi.useRealTimers()
})
