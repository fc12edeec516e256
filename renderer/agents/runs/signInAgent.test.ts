/*
 * Signs in through the agent's own method with a faked host, and checks that the refreshed status
 * decides between a success toast and an error.
 */
import { expect, it, vi } from 'vitest'
import { toast } from '../../frame/toast/toast.ts'
import { testAgent, testCapabilities } from '../testAgent.ts'
import { signInAgent } from './signInAgent.ts'

/**
 * Must be hoisted, because vitest moves `vi.mock` above the imports.
 */
const callHost = vi.hoisted(() => vi.fn())
vi.mock('../../runtime/bridge.ts', async (load) => ({ ...(await load<object>()), callHost }))

it.each([
  ['authenticated', 1, undefined],
  ['missing', 0, 'Baker still asks for a sign-in.'],
] as const)(
  "reports a successful sign-in only if the agent's status confirms it (status: %s)",
  async (authState, toasts, failure) => {
    const agentStatus = { ...testAgent('baker', testCapabilities(['m'])), label: 'Baker' }
    const success = vi.spyOn(toast, 'success').mockReturnValue('')
    // Every other host call resolves to undefined, so the sign-in request itself succeeds in both
    // cases.
    callHost.mockImplementation(async (name: string) =>
      name === 'refreshAgentStatuses' ? { windows: [{ ...agentStatus, authState }], wsl: [] } : undefined,
    )
    const way = { kind: 'acp', methodId: 'web', methodName: 'Web' } as const
    // Turns a rejection into its message, while success gives undefined.
    const outcome = await signInAgent(way, { agentStatus }).catch((error: Error) => error.message)
    expect([success.mock.calls.length, outcome]).toEqual([toasts, failure])
    success.mockRestore()
  },
)
