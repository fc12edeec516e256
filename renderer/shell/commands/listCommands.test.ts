/*
 * Runs a slash command from the command list against a fake host and compares the whole recorded
 * call. The two cases differ only in whether the thread's agent can be resumed, which decides
 * whether `startsAgent` is expected.
 */
import { expect, it } from 'vitest'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { listCommands } from './listCommands.ts'

it.each([
  ['and lets the host restart an agent that has ended', { canResumeWithConfig: true }, { startsAgent: true }],
  ['without restarting an agent that the host cannot resume', { canResumeWithConfig: false }, {}],
])('sends a slash command to the open thread %s', async (_name, state, expected) => {
  const slashCommands = [{ id: 'compact', label: 'Compact' }]
  useAppStore.setState({
    projects: [testProject('p1')],
    threads: [testThread('t1', { slashCommands, ...state })],
    view: { kind: 'thread', panes: ['t1'] },
  })
  const host = startFakeHost({ sendThreadInput: () => undefined })
  // Calls `run` directly, because `runCommand` returns nothing that the test could await.
  await listCommands()
    .find(({ id }) => id === 'chat.command.compact')!
    .run(undefined, {})
  const { config } = testThread('t1')
  // The id is new for each message, so only its prefix can be compared.
  const userMessageItemId = expect.stringMatching(/^user-/)
  const sent = { threadId: 't1', prompt: '/compact', config, keepsPermissions: true, userMessageItemId }
  expect(host.called('sendThreadInput')).toEqual([{ ...sent, ...expected }])
  stopFakeHosts()
})
