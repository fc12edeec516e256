import { afterEach, expect, test, vi } from 'vitest'
import { handoffHistoryIntro } from '../../contracts/records/threads/handoffContextIntro.ts'
import type { RuntimePayload } from '../../contracts/records/threads/runtimeEvent.ts'
import { hostUnreachableError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { toast } from '../../frame/toast/toast.ts'
import { seenNow } from '../../runtime/connections/seenNow.ts'
import { useAppStore } from '../../state/app/store.ts'
import { askForRevertedMessage } from './askForRevertedMessage.ts'
import { testThread } from '../../state/app/testStore.ts'
import { createCheckpointReverter, type CheckpointActions } from './createCheckpointReverter.ts'
import { isRevertOpen, useDraftRestoreStore } from './useDraftRestoreStore.ts'

const readPrompts = vi.hoisted(() => vi.fn<() => Promise<{ prompts: { itemId: string }[] }>>())
vi.mock('../../remote/adapters/hostAdapterFor.ts', () => ({
  hostAdapterFor: () => ({ hostId: 'thread', withClient: readPrompts }),
}))

const callHost = vi.hoisted(() => vi.fn<() => Promise<void>>())
vi.mock('../../runtime/bridge.ts', async (original) => ({ ...(await original<object>()), callHost }))

const lostAnswer = new RemoteRequestError('Lost', 0, 'network', { requestMayHaveCommitted: true })
const intro = `${handoffHistoryIntro('Bake rye')}\n\n`
const request = { itemId: 'prompt', userItemId: 'prompt', seen: seenNow() }

afterEach(() => void vi.useRealTimers())

test('retries an unanswered revert with the same key, but uses a new key after an answer', async () => {
  const revertCheckpoint = vi
    .fn<CheckpointActions['revertCheckpoint']>()
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValueOnce({ outcome: 'failed' })
    .mockResolvedValueOnce({ outcome: 'completed' })
  const revert = createCheckpointReverter('thread')
  await expect(revert(request, { revertCheckpoint })).rejects.toThrow('offline')
  await expect(revert(request, { revertCheckpoint })).rejects.toThrow("couldn't be reverted")
  await expect(revert(request, { revertCheckpoint })).resolves.toBe(true)
  const [first, second, third] = revertCheckpoint.mock.calls.map(([{ operationKey }]) => operationKey)
  expect([second === first, third === first]).toEqual([true, false])
})

test('a double click on Revert reverts only once', async () => {
  const revertCheckpoint = vi
    .fn<CheckpointActions['revertCheckpoint']>()
    .mockResolvedValue({ outcome: 'completed' })
  const revert = createCheckpointReverter('thread')
  const outcomes = await Promise.all([
    revert(request, { revertCheckpoint }),
    revert(request, { revertCheckpoint }),
  ])
  expect(outcomes).toEqual([true, false])
  expect(revertCheckpoint).toHaveBeenCalledOnce()
})

test("returns a reverted message to the composer even if the host's answer was lost", async () => {
  vi.useFakeTimers()
  addPrompt()
  const revertCheckpoint = vi
    .fn<CheckpointActions['revertCheckpoint']>()
    .mockImplementationOnce(() => {
      useAppStore.getState().removeThreadRuntimeItem('thread', 'prompt')
      return Promise.reject(lostAnswer)
    })
    .mockRejectedValueOnce(hostUnreachableError())
    .mockResolvedValueOnce({ outcome: 'completed' })
  const reverted = createCheckpointReverter('thread')(request, { revertCheckpoint })
  await vi.runAllTimersAsync()
  expect(await reverted).toBe(true)
  expect(useDraftRestoreStore.getState().take('thread')).toEqual([{ kind: 'text', text: 'Build it' }])
})

test('after a reload, returns a reverted message to the composer once the host has removed it', async () => {
  vi.useFakeTimers()
  addPrompt()
  const revertCheckpoint = () =>
    new Promise<{ outcome: 'completed' }>((resolve) => setTimeout(resolve, 10_000, { outcome: 'completed' }))
  const reverted = createCheckpointReverter('thread')(request, { revertCheckpoint })
  readPrompts
    .mockResolvedValueOnce({ prompts: [{ itemId: 'prompt' }] })
    .mockRejectedValueOnce(hostUnreachableError())
    .mockResolvedValueOnce({ prompts: [] })
  const asked = askForRevertedMessage('thread', new AbortController().signal)
  await vi.advanceTimersByTimeAsync(1500)
  const { take } = useDraftRestoreStore.getState()
  expect(take('thread')).toBeUndefined()
  await vi.advanceTimersByTimeAsync(1000)
  await asked
  expect(take('thread')).toEqual([{ kind: 'text', text: 'Build it' }])
  await vi.runAllTimersAsync()
  await reverted
  expect(take('thread')).toBeUndefined()
})

test('if the host stays unreachable, checks later whether the message was reverted', async () => {
  vi.useFakeTimers()
  addPrompt()
  const isOpen = () => isRevertOpen('thread')(useDraftRestoreStore.getState())
  const reverted = createCheckpointReverter('thread')(request, {
    revertCheckpoint: () => Promise.reject(lostAnswer),
  }).catch((error: unknown) => error)
  await vi.advanceTimersByTimeAsync(5000)
  expect(isOpen()).toBe(false)
  await vi.runAllTimersAsync()
  expect(await reverted).toBe(lostAnswer)
  expect(isOpen()).toBe(true)
  readPrompts.mockResolvedValueOnce({ prompts: [] })
  await askForRevertedMessage('thread', new AbortController().signal)
  expect(isOpen()).toBe(false)
  expect(useDraftRestoreStore.getState().take('thread')).toEqual([{ kind: 'text', text: 'Build it' }])
})

test('offers to restore reverted files only while their thread is visible and was not continued', async () => {
  const close = vi.spyOn(toast, 'close')
  const offered = vi.spyOn(toast, 'info').mockReturnValueOnce('first').mockReturnValueOnce('second')
  const threads = [testThread('thread'), testThread('other')]
  const view = (id: string) => ({ view: { kind: 'thread' as const, panes: [id] } })
  useAppStore.setState({ threads, ...view('thread') })
  await revertOneFile()
  useAppStore.setState(view('other'))
  expect(close).toHaveBeenLastCalledWith('first')
  useAppStore.setState(view('thread'))
  expect(offered).toHaveBeenCalledTimes(2)
  useAppStore.setState({ threads: [testThread('thread', { status: 'working' })] })
  expect(close).toHaveBeenLastCalledWith('second')
  useAppStore.setState({ threads })
  expect(offered).toHaveBeenCalledTimes(2)
  offered.mockRestore()
})

test('offers to restore files again after a failure, but not if others have changed them', async () => {
  const offered = vi.spyOn(toast, 'info')
  useAppStore.setState({ view: { kind: 'thread', panes: ['thread'] } })
  await revertOneFile()
  const pressUndo = () => offered.mock.lastCall![1]!.actionProps!.onPress!()
  callHost.mockRejectedValueOnce(hostUnreachableError())
  pressUndo()
  await vi.waitFor(() => expect(offered).toHaveBeenCalledTimes(2))
  const told = vi.spyOn(toast, 'danger')
  callHost.mockRejectedValueOnce(new RemoteRequestError('Left as they are: README.md', 409, 'files_changed'))
  pressUndo()
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce())
  expect(offered).toHaveBeenCalledTimes(2)
})

test.each([
  ['without the history that was added for another agent', true, 'Go on'],
  ['as a whole if the user wrote all of it', false, `${intro}Go on`],
])('returns a reverted message to the composer %s', async (_what, isSwitched, text) => {
  const threadId = `switched-${isSwitched}`
  const add = (itemId: string, itemType: string, payload: RuntimePayload) =>
    useAppStore
      .getState()
      .applyRuntimeEvents(threadId, [{ type: 'item.started', threadId, itemId, itemType, payload }])
  if (isSwitched) add('switch', 'provider_handoff', {})
  add('prompt', 'user_message', { content: [{ kind: 'text', text: `${intro}Go on` }] })
  await createCheckpointReverter(threadId)(request, {
    revertCheckpoint: async () => ({ outcome: 'completed' }),
  })
  expect(useDraftRestoreStore.getState().take(threadId)).toEqual([{ kind: 'text', text }])
})

function revertOneFile(): Promise<boolean> {
  const projectLocation = { kind: 'posix', path: '/bakery' } as const
  return createCheckpointReverter('thread')(
    { ...request, projectLocation },
    { revertCheckpoint: async () => ({ outcome: 'completed', files: ['README.md'], copyItemId: 'copy' }) },
  )
}

function addPrompt(): void {
  useAppStore.getState().applyRuntimeEvents('thread', [
    {
      type: 'item.started',
      threadId: 'thread',
      itemId: 'prompt',
      itemType: 'user_message',
      payload: { content: [{ kind: 'text', text: 'Build it' }] },
    },
  ])
}
