import { useEffect } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { callHost, isWindowsPlatform } from '../../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { selectableSettingsMachines } from '../../overlay/machineChoice.ts'
import { SettingsMachineSelect } from '../../widgets/SettingsMachineSelect.tsx'
import {
  useSettingsMachines,
  useSettingsMachineSelectionStore,
  useWslDistroStore,
} from './useSettingsMachines.ts'

/** Nothing while there is only one machine. */
export function SettingsMachineSelector() {
  const { selectedMachineId, setSelectedMachine } = useSettingsMachineSelectionStore()
  const offered = selectableSettingsMachines(useSettingsMachines(), selectedMachineId)
  const isGone = !offered.some(({ id }) => id === selectedMachineId)
  useEffect(() => {
    if (isGone) setSelectedMachine('local')
  }, [isGone, setSelectedMachine])
  useEffect(() => {
    if (!isWindowsPlatform() || isRemoteHttpWebsocketTransport()) return
    // Without the list, the distributions of projects and agents are still offered.
    ignoreFailure(callHost('listWslDistros').then((distros) => useWslDistroStore.setState({ distros })))
  }, [])

  if (offered.length < 2) return null
  return (
    <SettingsMachineSelect
      machines={offered}
      value={selectedMachineId}
      onChange={({ id }) => setSelectedMachine(id)}
    />
  )
}
