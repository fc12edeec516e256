/*
 * Tests runThreadTransfer against two hosts faked in memory, by checking the order of the calls
 * they get, the result, and the drafts in the app store. The mocked transferAdapters supplies both
 * hosts, which log each step under their name in one shared list; uploads aren't logged. A test
 * replaces single answers through `hosts.answers`, and both the log and the answers are emptied
 * before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadTransferStep } from '../../contracts/records/threads/threadTransfer.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { sendPromptToThread } from '../actions/input/sendPromptToThread.ts'
import { runThreadTransfer, type TransferRequest } from './runThreadTransfer.ts'

/**
 * Two hosts that record what they are asked. A test only sets the answers that differ from the usual ones.
 */
const hosts = vi.hoisted(() => ({
  asked: [] as string[],
  answers: {} as Record<string, (step: never) => unknown>,
}))

// Vitest moves vi.mock calls above the imports, which is why the `hosts` object that the mocks
// share is made with vi.hoisted.
vi.mock('../actions/input/sendPromptToThread.ts', () => ({
  sendPromptToThread: vi.fn(async () => ({ kind: 'accepted' })),
}))
vi.mock('./previewThreadTransfer.ts', () => {
  const bytes = 'hello'
  const usual: Record<string, (step: { threadId?: string; offset?: number }) => unknown> = {
    describe: () => ({ source: {} }),
    plan: () => ({ haves: ['a'] }),
    export: () => ({ byteLength: bytes.length, sha256: 'x', summary: { git: { basisCount: 1 } } }),
    // Hands out at most three bytes at a time: offset 0 gives 'hel' and offset 3 gives 'lo'. The
    // five bytes therefore take two reads.
    read: ({ offset = 0 }) => ({ offset, data: btoa(bytes.slice(offset, offset + 3)) }),
    commit: ({ threadId }) => ({ thread: { id: threadId, projectId: 'p' }, branch: 'main' }),
    upload: () => undefined,
  }
  const hostOf = (name: string) => ({
    hostId: 'source-thread',
    isCurrent: () => true,
    adoptThreadRow: (row: Thread) => row,
    withClient: async (work: (client: object) => unknown) =>
      work({
        async threadTransfer(step: ThreadTransferStep) {
          // Logged before the answer is made, so a step that throws still appears in the list.
          hosts.asked.push(`${name} ${step.kind}`)
          // An answer set by a test replaces the usual one as a whole and isn't merged with it.
          const answer = hosts.answers[step.kind] ?? usual[step.kind]
          return { kind: step.kind, ...(answer?.(step as never) as object) }
        },
        async uploadThreadTransferChunk({ offset, data }: { offset: number; data: Uint8Array }) {
          // Answers with the offset up to which data has arrived: 3 after the first chunk of three
          // bytes, then 3 + 2 = 5.
          return hosts.answers.upload?.(undefined as never) ?? offset + data.length
        },
        interruptThread: async () => hosts.asked.push(`${name} interrupt`),
      }),
  })
  return { transferAdapters: () => ({ source: hostOf('source'), destination: hostOf('destination') }) }
})

const move = (request: Partial<TransferRequest> = {}) =>
  runThreadTransfer({
    thread: { id: 't' } as Thread,
    target: { key: 'k', label: 'Oven', online: true, viaThisComputer: false },
    projectId: 'p',
    withoutNavigation: true,
    ...request,
  })

beforeEach(() => {
  hosts.asked.length = 0
  hosts.answers = {}
  // Forgets earlier calls but keeps the mock's implementation, which accepts prompts.
  vi.mocked(sendPromptToThread).mockClear()
})

it('transfers a thread in pieces, then deletes the package on the source host', async () => {
  await expect(move()).resolves.toMatchObject({ targetLabel: 'Oven', branch: 'main', continueFailed: false })
  // Two reads, because the package has five bytes and the fake host gives three at most. The
  // release comes last, after the commit.
  const steps = ['destination plan', 'source export', 'source read', 'source read', 'destination commit']
  expect(hosts.asked).toEqual([...steps, 'source release'])
})

it('retries the last step of a transfer if its result is unknown, instead of aborting the transfer', async () => {
  let tries = 0
  // Fails on each try with an error saying that the request may have taken effect. One retry makes
  // two tries, and no abort may follow, since the destination might already have the thread.
  hosts.answers.commit = () => {
    tries += 1
    throw new RemoteRequestError('Timed out.', 0, 'timeout', { requestMayHaveCommitted: true })
  }
  await expect(move()).rejects.toThrow('Timed out.')
  expect([tries, hosts.asked.includes('destination abort')]).toEqual([2, false])
})

// The first case confirms only 2 bytes of a chunk of 3. The second returns no data, so the
// transfer could never advance. The third reports a basis count of 0, where the usual answer has
// 1.
it.each<[string, Record<string, () => unknown>, string]>([
  ['an incomplete chunk', { upload: () => 2 }, 'damaged on the way'],
  ['an empty chunk', { read: () => ({ offset: 0, data: '' }) }, 'damaged on the way'],
  [
    'repositories without a common history',
    { export: () => ({ byteLength: 5, sha256: 'x', summary: { git: { basisCount: 0 } } }) },
    'shares no history',
  ],
])('aborts the transfer, and deletes the package after %s', async (_case, answers, message) => {
  hosts.answers = answers
  await expect(move()).rejects.toThrow(message)
  // Only the last two calls are compared, because the cases fail at different steps and so have
  // different calls before them.
  expect(hosts.asked.slice(-2)).toEqual(['destination abort', 'source release'])
})

it('stops a working agent, and lets it continue on the other host', async () => {
  // The first describe step takes 'busy' from the list and the second takes undefined, so the
  // agent seems to have stopped after the interrupt. Further calls would also get undefined from
  // the empty list.
  const blockers = ['busy', undefined]
  hosts.answers.describe = () => ({ source: { blocker: blockers.shift() } })
  const { thread } = await move({ stopFirst: true })
  expect(hosts.asked.slice(0, 3)).toEqual(['source describe', 'source interrupt', 'source describe'])
  // No prompt was passed to move(), so this is the default text.
  expect(sendPromptToThread).toHaveBeenCalledWith(thread.id, 'Continue where you left off.')
})

it('keeps the next prompt as a draft in the moved thread if sending it fails', async () => {
  // Refuses just one prompt; later calls are accepted again.
  vi.mocked(sendPromptToThread).mockResolvedValueOnce({ kind: 'refused', error: new Error('No room.') })
  const { thread, continueFailed } = await move({ continuePrompt: 'Bake on' })
  expect(continueFailed).toBe(true)
  const segments = [{ kind: 'text', content: 'Bake on' }]
  expect(useAppStore.getState().threadDraftContents[thread.id]?.segments).toEqual(segments)
  // The store outlives the test, and the next one compares all drafts exactly, so a leftover draft
  // would make it fail.
  useAppStore.getState().clearThreadDraftContent(thread.id)
})

it("moves the thread's draft as well", async () => {
  const content = { segments: [{ kind: 'text' as const, content: 'And then' }], attachments: [] }
  useAppStore.getState().saveThreadDraftContent('t', content)
  const { thread } = await move({ withoutNavigation: false })
  // An exact comparison, which also proves that the old thread no longer has the draft.
  expect(useAppStore.getState().threadDraftContents).toEqual({ [thread.id]: content })
})

it('leaves the draft in the old thread if that has new messages since it was exported', async () => {
  const content = { segments: [{ kind: 'text' as const, content: 'And then' }], attachments: [] }
  useAppStore.getState().saveThreadDraftContent('t', content)
  // The newest item differs between the export and the later description, which is how the
  // transfer can tell that the old thread went on in the meantime.
  hosts.answers.export = () => ({ byteLength: 5, sha256: 'x', summary: { newestItemId: 'packed' } })
  hosts.answers.describe = () => ({ source: { newestItemId: 'later' } })
  await move({ withoutNavigation: false })
  expect(useAppStore.getState().threadDraftContents).toMatchObject({ t: content })
  useAppStore.getState().clearThreadDraftContent('t')
})

it('refuses to move a thread that is already being moved', async () => {
  // Deliberately not awaited, so that the first transfer is still running when the second one
  // starts.
  const first = move()
  await expect(move()).rejects.toThrow('already being moved')
  // Lets the first transfer finish within this test and shows that the refusal didn't disturb it.
  await first
})
