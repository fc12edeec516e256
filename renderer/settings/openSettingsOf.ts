import { settingsMachineKey } from '../remote/browserClient/settingsMachineKey.ts'
import { usePanelStore } from '../state/panels/usePanelStore.ts'

/** Opens a page of the settings for the machine on which a thread or project works. */
export function openSettingsOf(machineKey: string, section: string): void {
  usePanelStore.getState().openSettingsSection(section, null, settingsMachineKey(machineKey))
}
