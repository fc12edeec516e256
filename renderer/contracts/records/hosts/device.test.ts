import { expect, it } from 'vitest'
import { DeviceControlSchema } from './device.ts'

/*
 * Hosts pass these values to the platform's command-line tools, so they must not look like options or
 * commands.
 */
it.each([
  { type: 'launchApp', applicationId: '-n' },
  { type: 'launchApp', applicationId: 'com.example; reboot' },
  { type: 'openUrl', url: '--user 0' },
  { type: 'openUrl', url: ' file:///sdcard/notes.txt' },
  { type: 'location', latitude: 91, longitude: 0 },
])('rejects the device command %j', (control) => {
  expect(DeviceControlSchema.safeParse(control).success).toBe(false)
})

it.each([
  { type: 'launchApp', applicationId: 'com.example.app_1' },
  { type: 'openUrl', url: 'myapp://open/1' },
])('accepts the device command %j', (control) => {
  expect(DeviceControlSchema.safeParse(control).success).toBe(true)
})
