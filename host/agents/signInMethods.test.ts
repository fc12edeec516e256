import { expect, it } from 'vitest'
import { commandLine } from '../terminals/commandLine.ts'
import { describeSignIn } from './signInMethods.ts'

it('lists API keys after the other sign-in methods, and omits sign-ins with a device code', () => {
  const methods = [
    { id: 'api-key', name: 'API Key', _meta: { 'api-key': { provider: 'any' } } },
    { id: 'account', name: 'Account' },
    { id: 'account-device-code', name: 'Account (device code)' },
  ]
  expect(describeSignIn(methods, { command: 'agent' }).authMethods?.map(({ id }) => id)).toEqual([
    'account',
    'api-key',
  ])
})

it('signs in with a device code in a terminal if the agent has a command for it', () => {
  const definition = {
    command: '/data/baker-acp',
    adapts: { program: 'baker', variable: 'BAKER' },
    codeSignInArgs: ['cli', 'login', '--by-code'],
    env: { BAKER: '/bin/baker' },
  }
  const methods = [
    { id: 'account', name: 'Account' },
    { id: 'account-device-code', name: 'Account (device code)' },
  ]
  expect(describeSignIn(methods, definition)).toMatchObject({
    authMethods: [{ id: 'account' }, { type: 'terminal', env: { BAKER: '/bin/baker' } }],
    loginCommand: '/data/baker-acp cli login --by-code',
    loginCommandDisplay: 'baker login --by-code',
  })
})

it("shows the user's own program instead of its adapter in the login command", () => {
  const methods = [
    { id: 'login', name: 'Log in', type: 'terminal' as const, args: ['--cli', 'auth', 'login'] },
  ]
  const adapts = { program: 'baker', variable: 'BAKER' }
  expect(describeSignIn(methods, { command: '/data/baker-acp', adapts })).toMatchObject({
    loginCommand: '/data/baker-acp --cli auth login',
    loginCommandDisplay: 'baker auth login',
  })
})

it('leaves the file extension out of the login command', () => {
  const login = { command: 'baker', args: ['auth', 'login'] }
  const methods = [{ id: 'login', name: 'Log in', _meta: { 'terminal-auth': login } }]
  expect(describeSignIn(methods, { command: '/npm/baker.CMD' }).loginCommandDisplay).toBe('baker auth login')
})

it.each([
  ['win32', String.raw`C:\Users\me\baker.cmd`, String.raw`C:\Users\me\baker.cmd auth 'a b'`],
  [
    'win32',
    String.raw`C:\Users\Jo O'Hara\baker.cmd`,
    String.raw`& 'C:\Users\Jo O''Hara\baker.cmd' auth 'a b'`,
  ],
  ['linux', "/home/jo o'hara/baker", String.raw`'/home/jo o'\''hara/baker' auth 'a b'`],
] as const)('on %s, quotes the program %s and its arguments as %s', (platform, program, line) => {
  expect(commandLine([program, 'auth', 'a b'], platform)).toBe(line)
})
