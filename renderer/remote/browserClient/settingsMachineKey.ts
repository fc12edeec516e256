import { formatMachineKey, parseMachineKey } from '../../contracts/helpers/machineKey.ts'
import { boundHost } from './boundHost.ts'

/** What the settings call a machine: in a browser's page, its host is the local one. */
export function settingsMachineKey(machineKey: string): string {
  const machine = parseMachineKey(machineKey)
  return machine?.host === 'remote' && machine.desktopId === boundHost()?.connectionKey
    ? formatMachineKey({ host: 'local', env: machine.env })
    : machineKey
}
