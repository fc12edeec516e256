import { expect, it } from 'vitest'
import { nameCountedDevices } from './nameCountedDevices.ts'

it.each([
  ['all devices', { scope: 'all' }, 'online', undefined],
  ['all online devices if one is offline', { scope: 'all' }, 'offline', 'Desk, Laptop'],
  ['this device', { scope: 'device', deviceId: 'desk' }, 'online', undefined],
  ['another device', { scope: 'device', deviceId: 'remote:attic' }, 'online', 'Attic'],
] as const)('for the statistics of %s, shows the device names $3', (_case, chosen, status, expected) => {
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
