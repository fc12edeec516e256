/*
 * Checks the sign-in rules together rather than one function at a time. The `shown` helper runs
 * the page plan, the row methods and the row controls on one status, then joins what they offer
 * into a short string such as "warning agent form". The tests compare these strings, so the order
 * of the words matters as much as their presence.
 */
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
/**
 * An empty capability list, shared by all the test agents, since the sign-in cases differ in other
 * fields.
 */
const capabilities = testCapabilities([])

/** Summarizes the sign-in controls that the page shows. */
function shown(status: AgentStatus, isOnThisDevice = true): string {
  // The same status stands for the selected machine and for everywhere, so no method can be
  // borrowed from another installation.
  const plan = planSignIn([status], [status], 'scout')
  const methods = plan.isInRows ? rowSignInMethods(status, [status], isOnThisDevice) : []
  // Without row methods, the row can still warn or offer to sign out.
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

// Cases that leave out `authState` rely on the one from `testAgent`. In the last case, the key
// counts as credentials and the agent is signed in, so `isInRows` is false and no method appears
// in the row. The registry ID makes signing out possible, which gives "sign-out form".
it.each<[string, string, Partial<AgentStatus>]>([
  [
    'is signed out and has every method',
    'warning agent terminal form',
    { authState: 'missing', authMethods: [agent, terminal, key], loginCommand: 'login' },
  ],
  [
    'is signed out and prefers the terminal',
    'warning terminal',
    {
      authState: 'missing',
      authMethods: [agent, terminal],
      loginCommand: 'login',
      preferTerminalLogin: true,
    },
  ],
  [
    'is signed out and has no command for the terminal',
    'warning',
    { authState: 'missing', authMethods: [terminal] },
  ],
  ['is signed out and has only a command', 'warning line', { authState: 'missing', loginCommand: 'login' }],
  ['may be signed out', 'warning agent', { authState: 'unknown', authMethods: [agent] }],
  [
    'may be signed out, but has started a session',
    'agent',
    { authState: 'unknown', authMethods: [agent], acpSessionEstablished: true },
  ],
  ['is signed in', 'agent', { authMethods: [agent] }],
  ['is signed in and can sign out', 'sign-out', { authMethods: [agent], authLogoutSupported: true }],
  ['is signed in and accepts a key', 'sign-out form', { authMethods: [agent, key] }],
])('for an agent that %s, shows the sign-in controls "%s"', (_case, expected, fields) => {
  expect(shown({ ...testAgent('acp-generic:scout', capabilities), ...fields })).toBe(expected)
})

// Only the order may change with the device: both methods stay available.
it('offers the terminal first if the agent would open its page on another device', () => {
  const authMethods = [agent, terminal]
  const status = { ...testAgent('scout', capabilities), authMethods, loginCommand: 'login' }
  expect(shown(status)).toBe('agent terminal')
  expect(shown(status, false)).toBe('terminal agent')
})

it('shows no sign-in controls for an agent that is signed in and has no sign-in methods', () => {
  expect(shown(testAgent('acp-generic:scout', capabilities))).toBe('')
})

// `whole` has a login command, but its `acp` runtime has none, so the command must not leak into
// the row. There is no `cli` entry, so that status counts as not installed and shows nothing.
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
