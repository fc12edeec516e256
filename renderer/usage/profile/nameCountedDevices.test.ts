/*
 * Checks which device names nameCountedDevices returns for three fixed devices while the selection
 * and the connection status of the attic machine vary.
 */
import { expect, it } from 'vitest'
import { nameCountedDevices } from './nameCountedDevices.ts'

it.each([
  ['all devices', 'no names', { scope: 'all' }, 'online', undefined],
  [
    'all devices while one is offline',
    'the names of the others',
    { scope: 'all' },
    'offline',
    'Desk, Laptop',
  ],
  ['this device', 'no names', { scope: 'device', deviceId: 'desk' }, 'online', undefined],
  ['another device', 'its name', { scope: 'device', deviceId: 'remote:attic' }, 'online', 'Attic'],
] as const)('for the statistics of %s, shows %s', (_case, _shown, chosen, status, expected) => {
  // Only the attic device has a status entry. Desk and Laptop have none and count as online, so
  // that they remain when the attic is offline.
  const names = nameCountedDevices({
    devices: [
      { id: 'desk', label: 'Desk', platform: 'linux' },
      { id: 'laptop', label: 'Laptop', platform: 'darwin' },
      { id: 'remote:attic', label: 'Attic', platform: 'linux' },
    ],
    currentDeviceId: 'desk',
    remoteStatusByDeviceId: { 'remote:attic': status },
    selection: { window: 'all', ...chosen },
  })
  expect(names).toBe(expected)
})
