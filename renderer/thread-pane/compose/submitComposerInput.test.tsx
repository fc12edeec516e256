/*
 * Submits the same draft twice to a fake host that refuses it, and checks that both requests carry
 * the task without its command and with fast mode on.
 */
import { afterEach, beforeAll, expect, it, vi } from 'vitest'
import { AgentStatusSchema } from '../../contracts/records/agents/agentStatus.ts'
import { isManagedRootHost } from '../../remote/catalog/managedHost.ts'
import { showChat, startFakeHost, stopFakeHosts, threadOf } from '../../threads/actions/testActions.ts'
import { startDraftStorage } from '../../threads/submissions/startDraftStorage.ts'
import { submitComposerInput } from './submitComposerInput.ts'

vi.mock('../../remote/catalog/managedHost.ts', { spy: true })
vi.mocked(isManagedRootHost).mockReturnValue(false)

beforeAll(startDraftStorage)
afterEach(stopFakeHosts)

it('turns on fast mode for a message that begins with /fast, also when the message is sent again', async () => {
  showChat({ config: { model: 'large' } })
  const host = startFakeHost({ sendThreadInput: () => Promise.reject(new Error('The host is full.')) })
  // Fast mode depends on the model: `fastModels` has to list the 'large' model that the thread
  // uses, or the command would have no effect.
  const agentStatus = AgentStatusSchema.parse({
    kind: threadOf('t1')!.agentKind,
    label: 'Baker',
    installed: true,
    authState: 'authenticated',
    capabilities: {
      models: [{ id: 'large', label: 'Large' }],
      fastModels: ['large'],
      presentationMode: 'gui',
    },
  })
  const submit = () =>
    submitComposerInput(
      { segments: [{ kind: 'text', content: '/fast Bake' }], attachments: [] },
      {
        thread: threadOf('t1')!,
        agentStatus,
        availableCommands: [],
        canSubmit: true,
        usesPendingSteerPath: false,
        followUpBehavior: 'steer',
        clearComposer: () => undefined,
      },
    )
  await submit()
  // The first submission has already switched fast mode on. If the command merely toggled it, this
  // second request would go out with fast mode off.
  await submit()
  const task = { prompt: 'Bake', config: { fast: true } }
  // Matching against an array also fixes the number of calls at two.
  expect(host.called('sendThreadInput')).toMatchObject([task, task])
})
