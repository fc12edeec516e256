/*
 * Lets the user pick the machine whose agents the settings show, and moves the shared selection
 * back to `local` once the selected machine is no longer offered.
 */
import { useEffect } from 'react'
import { selectableSettingsMachines } from '../../overlay/machineChoice.ts'
import { SettingsMachineSelect } from '../../widgets/SettingsMachineSelect.tsx'
import { useSettingsMachines, useSettingsMachineSelectionStore } from './useSettingsMachines.ts'

/** Renders nothing if there is only one machine. */
export function SettingsMachineSelector() {
  const { selectedMachineId, setSelectedMachine } = useSettingsMachineSelectionStore()
  const offered = selectableSettingsMachines(useSettingsMachines(), selectedMachineId)
  const isGone = !offered.some(({ id }) => id === selectedMachineId)
  // Updates the store in an effect, because a render must not change state that other components
  // read.
  useEffect(() => {
    if (isGone) setSelectedMachine('local')
  }, [isGone, setSelectedMachine])

  // Must stay below the hooks, which have to run in the same order on every render.
  if (offered.length < 2) return null
  return (
    <SettingsMachineSelect
      machines={offered}
      value={selectedMachineId}
      onChange={({ id }) => setSelectedMachine(id)}
    />
  )
}
