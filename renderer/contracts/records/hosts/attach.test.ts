import { expect, it } from 'vitest'
import { StandaloneAttachInfoSchema } from './attach.ts'
import { PushRegistrationSchema } from './push.ts'

const attach = {
  profileNamespace: 'main',
  dataRoot: '/data',
  endpoint: 'https://box.example:7443/host',
  ownerGeneration: '0b0cb7a6-64d5-4b8b-9a3c-6c1cbb6e1e2f',
  remoteProtocolVersion: 15,
  pairingUrl: 'https://box.example/#token=x',
}

it.each([
  [{}, true],
  [{ endpoint: 'https://me@box.example' }, false],
  [{ endpoint: 'https://box.example/?q=1' }, false],
  [{ endpoint: 'https://box.example/#x' }, false],
  [{ endpoint: 'ftp://box.example' }, false],
  [{ endpoint: `https://box.example/${'x'.repeat(8192)}` }, false],
  [{ remoteProtocolVersion: 14 }, false],
  [{ extra: 1 }, false],
])('accepts the connection data of a host with the change %j: %s', (change, allowed) => {
  expect(StandaloneAttachInfoSchema.safeParse({ ...attach, ...change }).success).toBe(allowed)
})

const subscription = {
  endpoint: 'https://push.example/x',
  expirationTime: null,
  keys: { p256dh: 'k', auth: 'a' },
}

it.each<[object, string[]]>([
  [{ platform: 'web', webPushSubscription: subscription, webAppBasePath: '/' }, []],
  [
    { platform: 'web', webPushSubscription: subscription, deviceToken: 't' },
    ['deviceToken is native-only', 'webAppBasePath is required on web'],
  ],
  [
    { platform: 'android', activityTokens: {}, webAppBasePath: '/' },
    ['webAppBasePath is web-only', 'activityTokens is iOS-only'],
  ],
  [{ platform: 'ios', deviceToken: 't', activityTokens: {} }, []],
])('reports every invalid field of a push registration for $platform: $1', (registration, messages) => {
  const { error } = PushRegistrationSchema.safeParse({ deviceId: 'd', ...registration })
  expect(error?.issues.map((issue) => issue.message) ?? []).toEqual(messages)
})
