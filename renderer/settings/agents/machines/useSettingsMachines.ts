/*
 * Holds which machine is selected in the settings, and gathers the list of machines from several
 * stores. `useSettingsMachines` subscribes to the sources and passes them to
 * `buildSettingsMachines`, and `useSelectedSettingsMachine` looks up the stored id in the result.
 * The store keeps just the id, so the selected machine reflects the latest status and label.
 */
import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { useTextMemo } from '../../../frame/text/memo.ts'
import { useAgentDiscoveryStore } from '../../../agents/statuses/useAgentDiscoveryStore.ts'
import { listProjectWslDistros } from '../../../projects/listProjectWslDistros.ts'
import { useListedWslDistros } from '../../../projects/machines/useListedWslDistros.ts'
import { useSettingsHostServer } from '../../../remote/browserClient/useSettingsHostStore.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { buildSettingsMachines, type SettingsMachine } from './buildSettingsMachines.ts'

/** The machine whose agents the settings show and change. */
export const useSettingsMachineSelectionStore = create<{
  selectedMachineId: string
  setSelectedMachine: (machineId: string) => void
}>((set) => ({
  selectedMachineId: 'local',
  // Accepts any id without checking that such a machine exists. Readers have to cope with an
  // unknown one.
  setSelectedMachine: (selectedMachineId) => set({ selectedMachineId }),
}))

export function useSettingsMachines(): SettingsMachine[] {
  // In a remote session, the project distributions are left out below, and the local machines take
  // their identity from the bound host if there is one.
  const isRemoteSession = isRemoteHttpWebsocketTransport()
  const enumeratedDistros = useListedWslDistros(!isRemoteSession)
  const projectDistros = useProjectWslDistros()
  // The selector builds a new array on each call. `useShallow` keeps the previous one while the
  // names are equal, so that unrelated store changes don't cause a render.
  const statusDistros = useAgentDiscoveryStore(
    useShallow((state) => state.wslAgentStatuses.flatMap(({ envDistro }) => envDistro ?? [])),
  )
  const servers = remoteServers((state) => state.servers)
  // Select only these fields, because the list of a host's threads changes all the time and doesn't affect
  // its machines.
  const facts = remoteServers(
    useShallow(({ runtime }) =>
      Object.entries(runtime).flatMap(([key, host]) => [
        key,
        host.status,
        host.agentStatuses?.wsl.length && host.agentStatuses.wsl,
      ]),
    ),
  )
  const bound = useSettingsHostServer()
  // Reads the runtime through `getState` instead of subscribing to it. `facts` must therefore stay
  // among the dependencies: its change is what causes the list to be built again after a host's
  // status changes.
  return useTextMemo(
    () =>
      buildSettingsMachines({
        enumeratedDistros,
        projectDistros: isRemoteSession ? [] : projectDistros,
        statusDistros,
        remoteServers: servers,
        remoteRuntime: facts.length > 0 ? remoteServers.getState().runtime : {},
        localHost:
          isRemoteSession && bound
            ? { ...bound, connectionKey: remoteServerConnectionKey(bound) }
            : undefined,
      }),
    [enumeratedDistros, projectDistros, statusDistros, servers, facts, bound, isRemoteSession],
  )
}

export function useSelectedSettingsMachine(): SettingsMachine {
  const machines = useSettingsMachines()
  const selectedId = useSettingsMachineSelectionStore((state) => state.selectedMachineId)
  // Falls back to the first machine while the stored id matches none. The list is never empty,
  // because it starts with the local native environment.
  return machines.find(({ id }) => id === selectedId) ?? machines[0]!
}

export function useProjectWslDistros(): string[] {
  return useAppStore(useShallow(listProjectWslDistros))
}
