/*
 * Runs sample records through the schemas for host connection data and push registrations, and
 * checks whether they parse. The rejection cases for hosts start from one valid record and change
 * a single field, so that record must stay valid for them to prove anything. The push cases also
 * compare the reported messages.
 */
import { expect, it } from 'vitest'
import { StandaloneAttachInfoSchema } from './attach.ts'
import { PushRegistrationSchema } from './push.ts'

/**
 * `remoteProtocolVersion` must equal `PROTOCOL_VERSION`, which the schema takes as a literal, so
 * change both together. The fragment is fine in `pairingUrl`, though `endpoint` may not have one.
 */
const attach = {
  profileNamespace: 'main',
  dataRoot: '/data',
  endpoint: 'https://box.example:7443/host',
  ownerGeneration: '0b0cb7a6-64d5-4b8b-9a3c-6c1cbb6e1e2f',
  remoteProtocolVersion: 15,
  pairingUrl: 'https://box.example/#token=x',
}

it('accepts the connection data of a host', () => {
  expect(StandaloneAttachInfoSchema.safeParse(attach).success).toBe(true)
})

// The long address has 20 + 8192 = 8212 characters, over the limit of 8192. The unknown field
// fails because the schema is a strict object.
it.each([
  ['a user name in the address', { endpoint: 'https://me@box.example' }],
  ['a query in the address', { endpoint: 'https://box.example/?q=1' }],
  ['a fragment in the address', { endpoint: 'https://box.example/#x' }],
  ['an FTP address', { endpoint: 'ftp://box.example' }],
  ['an address that is too long', { endpoint: `https://box.example/${'x'.repeat(8192)}` }],
  ['an older protocol version', { remoteProtocolVersion: 14 }],
  ['an unknown field', { extra: 1 }],
])('rejects the connection data of a host with %s', (_name, change) => {
  // `change` is spread last so that it replaces the valid value.
  expect(StandaloneAttachInfoSchema.safeParse({ ...attach, ...change }).success).toBe(false)
})

const subscription = {
  endpoint: 'https://push.example/x',
  expirationTime: null,
  keys: { p256dh: 'k', auth: 'a' },
}

it.each([
  { platform: 'web', webPushSubscription: subscription, webAppBasePath: '/' },
  { platform: 'ios', deviceToken: 't', activityTokens: {} },
])('accepts a valid push registration for $platform', (registration) => {
  expect(PushRegistrationSchema.safeParse({ deviceId: 'd', ...registration }).success).toBe(true)
})

it.each<[object, string[]]>([
  [
    { platform: 'web', webPushSubscription: subscription, deviceToken: 't' },
    ['deviceToken is native-only', 'webAppBasePath is required on web'],
  ],
  [
    { platform: 'android', activityTokens: {}, webAppBasePath: '/' },
    ['webAppBasePath is web-only', 'activityTokens is iOS-only'],
  ],
])('reports every invalid field of a push registration for $platform', (registration, messages) => {
  const { error } = PushRegistrationSchema.safeParse({ deviceId: 'd', ...registration })
  // Compares wording and order, without extra messages. If parsing succeeds, `error` is undefined
  // and the test fails too.
  expect(error?.issues.map((issue) => issue.message)).toEqual(messages)
})
