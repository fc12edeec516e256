/*
 * Turns one requested control into shell commands for an Android device. `controlDevice` picks the
 * commands by the control's type and runs them through the `shell` it is given, so it doesn't know
 * which device it changes. Only `read` returns values; the changes resolve to an empty state, so a
 * caller that wants the new values has to read again. Several commands report problems only in
 * their output, which is then searched for the reason.
 */
import type { DeviceControl, DeviceControlState } from '../../renderer/contracts/records/hosts/device.ts'
import { HostError } from '../http/hostError.ts'
import { quoteForDevice } from './adb.ts'

/** Runs a command in the device's shell and returns its output. */
export type DeviceShell = (line: string) => Promise<string>

/**
 * `satisfies` rejects a name that isn't a control type, but doesn't notice a type that is left
 * out, such as `fold` or `location`.
 */
export const DEVICE_CONTROLS = [
  'read',
  'powerOff',
  'openUrl',
  'launchApp',
  'appearance',
  'textSize',
  'orientation',
  'reduceMotion',
  'network',
  'permission',
] satisfies DeviceControl['type'][]

const FONT_SCALES = { small: 0.85, standard: 1, large: 1.15, extraLarge: 1.3 }
const ROTATIONS = { portrait: 0, landscapeLeft: 1, upsideDown: 2, landscapeRight: 3 }

/**
 * One choice of the user covers several Android permissions, which are granted or revoked
 * together.
 */
const PERMISSIONS = {
  camera: ['CAMERA'],
  microphone: ['RECORD_AUDIO'],
  photos: ['READ_MEDIA_IMAGES', 'READ_MEDIA_VIDEO', 'READ_EXTERNAL_STORAGE'],
  contacts: ['READ_CONTACTS', 'WRITE_CONTACTS'],
  calendar: ['READ_CALENDAR', 'WRITE_CALENDAR'],
  location: ['ACCESS_FINE_LOCATION', 'ACCESS_COARSE_LOCATION'],
  notifications: ['POST_NOTIFICATIONS'],
  motion: ['ACTIVITY_RECOGNITION', 'BODY_SENSORS'],
}

export async function controlDevice(shell: DeviceShell, control: DeviceControl): Promise<DeviceControlState> {
  switch (control.type) {
    case 'read':
      return readControls(shell)
    case 'powerOff':
      await shell('reboot -p')
      return {}
    case 'openUrl': {
      // The command succeeds even if no app can open the address, so check its output.
      const told = await shell(`am start -a android.intent.action.VIEW -d ${quoteForDevice(control.url)}`)
      // The `m` flag lets the match start at any line, because `am` prints other lines before the
      // error.
      const reason = /^Error: (.+)/m.exec(told)?.[1]
      if (reason) throw new HostError(422, 'address_refused', reason)
      return {}
    }
    case 'launchApp': {
      const app = quoteForDevice(control.applicationId)
      // The final 1 is the number of events: `monkey` sends one launch event, which opens the app
      // without its activity's name being known.
      const told = await shell(`monkey -p ${app} -c android.intent.category.LAUNCHER 1`)
      if (/No activities found/.test(told)) {
        throw new HostError(404, 'unknown_app', `"${control.applicationId}" is not installed on this device.`)
      }
      return {}
    }
    case 'appearance':
      await shell(`cmd uimode night ${control.value === 'dark' ? 'yes' : 'no'}`)
      return {}
    case 'textSize':
      await shell(`settings put system font_scale ${FONT_SCALES[control.value]}`)
      return {}
    case 'orientation':
      // Automatic rotation has to be off, or the sensor decides and `user_rotation` has no effect.
      await shell(
        `settings put system accelerometer_rotation 0; settings put system user_rotation ${ROTATIONS[control.value]}`,
      )
      return {}
    case 'reduceMotion': {
      // 0 switches animations off and 1 is the normal speed, so enabling reduced motion writes 0
      // to all three scales.
      const scale = control.enabled ? 0 : 1
      const names = ['window_animation_scale', 'transition_animation_scale', 'animator_duration_scale']
      await shell(names.map((name) => `settings put global ${name} ${scale}`).join('; '))
      return {}
    }
    case 'network': {
      const state = control.enabled ? 'enable' : 'disable'
      await shell(`svc wifi ${state}; svc data ${state}`)
      return {}
    }
    case 'permission': {
      const verb = control.decision === 'grant' ? 'grant' : 'revoke'
      const app = quoteForDevice(control.applicationId)
      // Change all variants of the permission, and ignore those that fail: some don't exist on every Android
      // version, and an app can only have those that it requests.
      const lines = PERMISSIONS[control.permission].map(
        (name) => `pm ${verb} ${app} android.permission.${name} 2>&1 && echo changed`,
      )
      // Each command that succeeds prints its own `changed` line. One is enough: if two of the
      // three `photos` permissions fail, the control still counts as done. Only if none succeeds
      // is the first reason found in the output reported.
      const told = await shell(lines.join('; '))
      if (/^changed/m.test(told)) return {}
      const reason = /(?:Exception|Error): (.+)/.exec(told)?.[1]
      throw new HostError(422, 'permission_refused', reason ?? 'The device did not change that permission.')
    }
    case 'fold':
    case 'location':
      throw new HostError(422, 'unsupported_control', "This device doesn't support that.")
  }
}

/**
 * One shell call reads everything. The `echo` between two commands ends a line, so that their
 * outputs can't run together. The order must match the destructuring in `readControls`.
 */
const READ_CONTROLS = [
  'cmd uimode night',
  'settings get system font_scale',
  'settings get global animator_duration_scale',
  'settings get global wifi_on',
].join('; echo; ')

async function readControls(shell: DeviceShell): Promise<DeviceControlState> {
  const [night = '', scale = '', motion = '', wifi = ''] = (await shell(READ_CONTROLS))
    .split('\n')
    .filter((line) => line.trim())
  const fontScale = Number.parseFloat(scale)
  // A field is left out if its line can't be read, for example when `settings get` prints `null`
  // for a setting that was never set. An animator scale of `0.0` gives `reduceMotion: true`, and
  // `1` gives false. That one scale speaks for all three that the control writes.
  return {
    ...(/yes|no|auto/.test(night) && {
      appearance: /yes/.test(night) ? 'dark' : /no\b/.test(night) ? 'light' : 'system',
    }),
    ...(Number.isFinite(fontScale) && { fontScale }),
    ...(/^[\d.]+$/.test(motion.trim()) && { reduceMotion: Number(motion) === 0 }),
    ...(/^\d+$/.test(wifi.trim()) && { networkEnabled: Number(wifi) !== 0 }),
  }
}
