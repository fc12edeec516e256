/*
 * Takes a provider switch from queueing to a refused launch, using the app's store and a mocked
 * launchThread. continueThreadInProvider leaves the launch in the store, and consumePendingLaunch
 * takes it from there and gets the rejection. The thread, its project and its draft must be in the
 * store first, because the result is read from that draft and the thread's items.
 */
import { expect, it, vi } from 'vitest'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { launchThread } from '../../threads/actions/launch/launchThread.ts'
import { consumePendingLaunch } from './consumePendingLaunch.ts'
import { continueThreadInProvider } from './providerSwitch/continueThreadInProvider.ts'

// Vitest hoists this above the imports, so the modules under test get the mock too.
vi.mock('../../threads/actions/launch/launchThread.ts', () => ({
  launchThread: vi.fn(),
  stageLaunchAttachments: async (_thread: object, message: object) => message,
}))

it('returns a message to the draft if the host refuses to start the new agent', async () => {
  const thread = testThread('t1', { presentationMode: 'gui' })
  const project = testProject('p1')
  useAppStore.setState({ projects: [project], threads: [{ ...thread, projectId: 'p1' }] })
  useAppStore
    .getState()
    .saveThreadDraftContent('t1', { segments: [{ kind: 'text', content: 'Later' }], attachments: [] })
  await continueThreadInProvider(
    thread,
    project,
    {
      agentKind: 'qwen',
      targetLabel: 'Qwen',
      config: { model: 'quick' },
      presentationMode: 'gui',
      prompt: 'Mend the ovens',
      segments: undefined,
      mode: 'switch',
      newThreadId: 't2',
      extracted: null,
    },
    new AbortController().signal,
  )
  // Proves that the switch added items, so that their absence at the end means they were removed.
  expect(useAppStore.getState().runtimeItemIdsByThread.t1).toHaveLength(2)

  // The refusal must count as a certain outcome: consumePendingLaunch skips onRefused if the
  // launch may still have happened.
  vi.mocked(launchThread).mockRejectedValue(new RemoteRequestError('Too many agents run.', 409, 'limit'))
  await consumePendingLaunch('t1', { cols: 80, rows: 24 })
  const { threadDraftContents, runtimeItemsByIdByThread } = useAppStore.getState()
  const texts = threadDraftContents.t1?.segments.flatMap((each) => (each.kind === 'text' ? each.content : []))
  // The returned message goes before the text that was already in the draft, with an empty line
  // between them.
  expect(texts?.join('')).toBe('Mend the ovens\n\nLater')
  const left = Object.values(runtimeItemsByIdByThread.t1 ?? {}).map(({ type }) => type)
  // Only the reported failure remains. It can be read at once because startTransition runs its
  // callback synchronously.
  expect(left).toEqual(['error'])
})
