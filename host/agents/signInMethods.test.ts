import { expect, it } from 'vitest'
import { describeSignIn } from './signInMethods.ts'

it('begins with a way that works without a key, and leaves out codes that nobody would see', () => {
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

it("names the user's own program in place of its adapter", () => {
  const methods = [
    { id: 'login', name: 'Log in', type: 'terminal' as const, args: ['--cli', 'auth', 'login'] },
  ]
  const adapts = { program: 'baker', variable: 'BAKER' }
  expect(describeSignIn(methods, { command: '/data/baker-acp', adapts })).toMatchObject({
    loginCommand: '/data/baker-acp --cli auth login',
    loginCommandDisplay: 'baker auth login',
  })
})
