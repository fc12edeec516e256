import { formatMachineKey, parseMachineKey } from '../contracts/helpers/machineKey.ts'
import { boundHost } from '../remote/browserClient/boundHost.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'

/** Opens a page of the settings for the machine on which a thread or project works. */
export function openSettingsOf(machineKey: string, section: string): void {
  const machine = parseMachineKey(machineKey)
  // The settings call the host of a browser's page the local one.
  const isBound = machine?.host === 'remote' && machine.desktopId === boundHost()?.connectionKey
  const id = isBound ? formatMachineKey({ host: 'local', env: machine.env }) : machineKey
  usePanelStore.getState().openSettingsSection(section, null, id)
}
