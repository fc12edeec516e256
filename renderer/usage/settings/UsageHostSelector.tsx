import { nativeMachines, selectableSettingsMachines } from '../../settings/overlay/machineChoice.ts'
import { useSettingsMachines } from '../../settings/agents/machines/useSettingsMachines.ts'
import { SettingsMachineSelect } from '../../settings/widgets/SettingsMachineSelect.tsx'
import { useUsagePanelStore } from '../useUsagePanelStore.ts'

/** Selects the machine whose usage the page shows. Renders nothing if there is only one. */
export function UsageHostSelector() {
  const { desktopId, setDesktopId } = useUsagePanelStore()
  const machines = nativeMachines(useSettingsMachines())
  const chosen = machines.find((machine) => (machine.desktopId ?? null) === desktopId)
  const offered = selectableSettingsMachines(machines, chosen?.id)
  // Hide the selector if there is only one machine. But if the selected machine was removed, show it, because
  // the user has to select another one.
  if (chosen && offered.length < 2) return null
  return (
    <SettingsMachineSelect
      machines={offered}
      value={chosen?.id ?? ''}
      onChange={(machine) => setDesktopId(machine.desktopId ?? null)}
    />
  )
}
