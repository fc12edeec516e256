import { expect, it } from 'vitest'
import { DeviceControlSchema } from './device.ts'

/*
 * Hosts pass these values to the platform's command-line tools, so they must not look like options or
 * commands.
 */
it.each([
  [{ type: 'launchApp', applicationId: 'com.example.app_1' }, true],
  [{ type: 'launchApp', applicationId: '-n' }, false],
  [{ type: 'launchApp', applicationId: 'com.example; reboot' }, false],
  [{ type: 'openUrl', url: 'myapp://open/1' }, true],
  [{ type: 'openUrl', url: '--user 0' }, false],
  [{ type: 'openUrl', url: ' file:///sdcard/notes.txt' }, false],
  [{ type: 'location', latitude: 91, longitude: 0 }, false],
])('checks whether the device command %j is valid: %s', (control, valid) => {
  expect(DeviceControlSchema.safeParse(control).success).toBe(valid)
})
