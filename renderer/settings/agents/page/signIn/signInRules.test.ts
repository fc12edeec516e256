import { expect, it } from 'vitest'
import { testAgent, testCapabilities } from '../../../../agents/testAgent.ts'
import type { AgentStatus, AuthMethod } from '../../../../contracts/records/agents/agentStatus.ts'
import {
  agentCanSignOut,
  planSignIn,
  rowSignInControls,
  rowSignInMethods,
  runtimeVariantStatus,
} from './signInRules.ts'

const agent: AuthMethod = { id: 'agent', name: 'Account' }
const terminal: AuthMethod = { id: 'terminal', name: 'Terminal', type: 'terminal' }
const key: AuthMethod = { id: 'key', name: 'Key', type: 'env_var', vars: [{ name: 'KEY' }] }
const capabilities = testCapabilities([])

/** Summarizes the sign-in controls that the page shows. */
function shown(status: AgentStatus): string {
  const plan = planSignIn([status], [status], 'scout')
  const methods = plan.isInRows ? rowSignInMethods(status, [status]) : []
  const row = rowSignInControls(status, methods, agentCanSignOut(status, 'scout'))
  const ways = row.offersSignIn ? methods.map(({ id }) => id) : []
  return [
    row.warns && 'warning',
    ...ways,
    row.offersSignOut && 'sign-out',
    plan.credentialsMethod && 'form',
    plan.hasStatusLine && 'line',
  ]
    .filter(Boolean)
    .join(' ')
}

it.each<[Partial<AgentStatus>, string]>([
  [{}, ''],
  [
    { authState: 'missing', authMethods: [agent, terminal, key], loginCommand: 'login' },
    'warning agent terminal form',
  ],
  [
    {
      authState: 'missing',
      authMethods: [agent, terminal],
      loginCommand: 'login',
      preferTerminalLogin: true,
    },
    'warning terminal',
  ],
  [{ authState: 'missing', authMethods: [terminal] }, 'warning'],
  [{ authState: 'missing', loginCommand: 'login' }, 'warning line'],
  [{ authState: 'unknown', authMethods: [agent] }, 'warning agent'],
  [{ authState: 'unknown', authMethods: [agent], acpSessionEstablished: true }, 'agent'],
  [{ authMethods: [agent] }, 'agent'],
  [{ authMethods: [agent], authLogoutSupported: true }, 'sign-out'],
  [{ authMethods: [agent, key] }, 'sign-out form'],
])('for the agent status %j, shows the sign-in controls "%s"', (fields, expected) => {
  expect(shown({ ...testAgent('acp-generic:scout', capabilities), ...fields })).toBe(expected)
})

it("doesn't show the agent's own sign-in controls in the row of a runtime", () => {
  const acp = {
    presentationMode: 'gui',
    installed: true,
    authState: 'missing',
    authUsesProviderLogin: true,
    capabilities,
  } as const
  const whole = { ...testAgent('antigravity', capabilities), loginCommand: 'login', runtimeVariants: { acp } }
  expect(shown(runtimeVariantStatus(whole, 'acp'))).toBe('warning')
  expect(shown(runtimeVariantStatus(whole, 'cli'))).toBe('')
})
