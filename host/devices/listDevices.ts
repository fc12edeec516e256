import type { DeviceEntry } from '../../renderer/contracts/records/hosts/device.ts'
import { DEVICE_CONTROLS } from './controlDevice.ts'

/** Whether the device is an emulator. Only emulators can be given a location. */
const isEmulator = (id: string) => id.startsWith('emulator-')
const EMULATOR_CONTROLS = [...DEVICE_CONTROLS, 'location' as const]

/**
 * Parses the output of `adb devices -l`. Devices that are offline or haven't authorized this machine are
 * listed as not running.
 */
export function parseDevices(output: string): DeviceEntry[] {
  return output.split('\n').flatMap((line) => {
    const [, id, state, details = ''] =
      /^(\S+)\s+(device|offline|unauthorized|authorizing|connecting)\b(.*)$/.exec(line) ?? []
    if (!id) return []
    const model = /\bmodel:(\S+)/.exec(details)?.[1]?.replaceAll('_', ' ')
    const isRunning = state === 'device'
    return [
      {
        id,
        name: state === 'unauthorized' ? `${model ?? id} (allow this computer on the device)` : (model ?? id),
        platform: 'android' as const,
        state: isRunning ? ('running' as const) : ('starting' as const),
        input: isRunning,
        accessibility: isRunning,
        ...(isRunning && { controls: { actions: isEmulator(id) ? EMULATOR_CONTROLS : DEVICE_CONTROLS } }),
      },
    ]
  })
}
