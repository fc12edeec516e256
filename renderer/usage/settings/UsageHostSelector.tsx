import { nativeMachines, selectableSettingsMachines } from '../../settings/overlay/machineChoice.ts'
import { useSettingsMachines } from '../../settings/agents/machines/useSettingsMachines.ts'
import { SettingsMachineSelect } from '../../settings/widgets/SettingsMachineSelect.tsx'
import { useUsagePanelStore } from '../useUsagePanelStore.ts'

/** Under the usage page: whose usage it shows. Nothing while there is only one machine. */
export function UsageHostSelector() {
  const { desktopId, setDesktopId } = useUsagePanelStore()
  const machines = nativeMachines(useSettingsMachines())
  const chosen = machines.find((machine) => (machine.desktopId ?? null) === desktopId)
  const offered = selectableSettingsMachines(machines, chosen?.id)
  // Whoever looks at a machine that was removed needs a way back.
  if (chosen && offered.length < 2) return null
  return (
    <SettingsMachineSelect
      machines={offered}
      value={chosen?.id ?? ''}
      onChange={(machine) => setDesktopId(machine.desktopId ?? null)}
    />
  )
}
