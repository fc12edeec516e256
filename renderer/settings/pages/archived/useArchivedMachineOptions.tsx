import { Monitor } from 'lucide-react'
import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import { t } from '../../../frame/text/t.ts'
import { findServer, machineStatusOf } from '../../../projects/machines/machine.ts'
import { stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { RemoteServerIcon } from '../../../projects/machines/RemoteServerIcon.tsx'
import { useRemoteServerStatuses } from '../../../projects/machines/useProjectMachines.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'

/** Returns the machines whose archived threads can be shown, and what the user may do on the selected one. */
export function useArchivedMachineOptions(machineId: string) {
  const remoteSession = isRemoteHttpWebsocketTransport()
  const servers = remoteServers((state) => state.servers)
  const statuses = useRemoteServerStatuses()
  const options: SelectOption[] = [
    ...(remoteSession
      ? []
      : [{ id: 'local', label: t('This machine'), icon: <Monitor className="size-4" /> }]),
    ...servers.map((server) => {
      const id = remoteServerConnectionKey(server)
      return {
        id,
        label: stripDesktopLabelPrefix(server.label),
        icon: <RemoteServerIcon status={statuses[id]} />,
      }
    }),
  ]
  const selectedMachine = options.find(({ id }) => id === machineId) ?? options[0]
  const connectionKey = selectedMachine?.id === 'local' ? undefined : selectedMachine?.id
  const isReachable =
    machineStatusOf({ isRemote: connectionKey !== undefined, status: statuses[connectionKey ?? ''] }) ===
    'online'
  const unavailable = !selectedMachine || !isReachable
  const mayOperate =
    !remoteSession || findServer(servers, connectionKey)?.scopes.includes('session:operate') === true
  return {
    options,
    selectedMachine,
    connectionKey,
    unavailable,
    canOperate: !unavailable && mayOperate,
    remoteSession,
  }
}
