import { showHeadlessDesktop } from '../../desktop/testing/showHeadlessDesktop.ts'
import { createDevicesModule } from '../../host/devices/devicesModule.ts'
import { modules } from '../../host/modules.ts'
import { type HostOptions, startHost } from '../../host/startHost.ts'
import { createStandInDevices } from '../world/hostModules/standInDevices.ts'

/*
 * Runs the host for tests. It replies to every message of its parent process with a new pairing link, and
 * ends with that process.
 */

type Options = Omit<HostOptions, 'log'> & { chromiumPath?: string; isOnNetwork?: boolean }
const options = JSON.parse(process.argv[2] ?? '') as Options
const standIns = process.env.STAND_IN_DEVICES && {
  modules: [...modules.filter((create) => create !== createDevicesModule), createStandInDevices],
}
const keys = new Map<string, string>()
/** A fake key store, for tests that need one. The system's own must not contain keys from tests. */
const keyStore = process.env.STAND_IN_KEY_STORE && {
  read: async (name: string) => keys.get(name),
  write: async (name: string, key: string) => void keys.set(name, key),
}
const host = await startHost({
  ...options,
  ...(keyStore && { keyStore }),
  ...standIns,
  log: (area, message) => console.error(`[${area}] ${message}`),
})

const pairingLink = options.isOnNetwork ? await host.openToNetwork() : host.pairingLink

const { chromiumPath: program, agentPath = '' } = options
const desktop = program
  ? await showHeadlessDesktop({ ...options, host, program, standIns: agentPath })
  : undefined

const close = () =>
  void Promise.resolve(desktop?.close())
    .finally(host.close)
    .finally(() => process.exit(0))
process.once('disconnect', close).once('SIGINT', close).once('SIGTERM', close)
process.on('message', () => process.send?.(pairingLink()))
if (process.connected) process.send?.(host.address)
else close()
