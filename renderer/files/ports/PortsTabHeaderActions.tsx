/*
 * Renders the refresh button and, in a browser that may forward ports, the button for forwarding
 * one by number. A press only raises a counter in usePortsStore, which the paired ports view
 * watches to reload or to open its dialog.
 */
import { Plus, RefreshCw } from 'lucide-react'
import { useShallow } from 'zustand/react/shallow'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { canForwardPorts, selectPortsServer } from './portsServer.ts'
import { usePortsStore } from './usePortsStore.ts'

export function PortsTabHeaderActions() {
  const isShell = hasClientCapability('nativeShell')
  // The store hook stands before the isShell check so that it runs on every render. Behind the &&
  // it would be a conditional hook call.
  const canForward = canForwardPorts(remoteServers(useShallow(selectPortsServer))) && !isShell
  const { loading, requestManualForward, requestRefresh } = usePortsStore()
  return (
    <>
      {canForward && (
        <IconButton size="sm" label={t('Forward a port')} onPress={requestManualForward}>
          <Plus />
        </IconButton>
      )}
      <IconButton
        size="sm"
        label={t('Refresh')}
        isDisabled={loading || !(isShell || canForward)}
        isPending={loading}
        onPress={requestRefresh}
      >
        <RefreshCw />
      </IconButton>
    </>
  )
}
