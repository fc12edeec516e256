/*
 * Checks which stored Devin profiles can be read, and which status or reason the others get. Each
 * case passes raw data to readDevinProfileConfig, as callers do with stored records.
 */
import { expect, it } from 'vitest'
import { readDevinProfileConfig } from './devinProfile.ts'

const auth = { kind: 'native-default' }

it('reads a profile without a format version as the current version, and keeps unknown fields', () => {
  expect(readDevinProfileConfig({ auth, cloudDefaults: { platform: 'linux', size: 2 }, later: 1 })).toEqual({
    status: 'ok',
    config: { format: 2, auth, cloudDefaults: { platform: 'linux', size: 2 }, later: 1 },
  })
})

// Format 1 fails here even with `cloudDefaults: null` and no `auth`, because the presence of that
// member is checked before the schema runs. Missing data is read as an empty object, so the first
// issue is at "auth".
it.each<[string, unknown, object]>([
  ['a newer format', { format: 3, auth }, { status: 'unsupported-format', formatVersion: 3 }],
  ['a format that is not a number', { format: 'x' }, { reason: expect.stringContaining('config format x;') }],
  [
    'cloud settings in format 1',
    { format: 1, cloudDefaults: null },
    { status: 'invalid', reason: expect.stringMatching(/^cloudDefaults requires/) },
  ],
  [
    'no data',
    undefined,
    { status: 'invalid', reason: expect.stringMatching(/^Invalid Devin profile config at "auth": /) },
  ],
  [
    'a login without its owner',
    { auth: { kind: 'owner-reference' } },
    { reason: expect.stringContaining('"auth.ownerId"') },
  ],
  ['text instead of an object', 'x', { status: 'invalid' }],
])('rejects a Devin profile with %s', (_name, stored, result) => {
  // Compares only the members that a row names.
  expect(readDevinProfileConfig(stored)).toMatchObject(result)
})
