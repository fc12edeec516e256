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
