import { formatMachineKey, parseMachineKey } from '../../contracts/helpers/machineKey.ts'
import { boundHost } from './boundHost.ts'

/**
 * Returns the key under which the settings store a machine. For a page in a browser, the page's host counts
 * as the local machine.
 */
export function settingsMachineKey(machineKey: string): string {
  const machine = parseMachineKey(machineKey)
  return machine?.host === 'remote' && machine.desktopId === boundHost()?.connectionKey
    ? formatMachineKey({ host: 'local', env: machine.env })
    : machineKey
}
