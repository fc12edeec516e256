import { Select } from '../../frame/controls/select/Select.tsx'
import { t } from '../../frame/text/t.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { useUsagePanelStore } from '../useUsagePanelStore.ts'
import { LocalUsagePage } from './LocalUsagePage.tsx'
import { PairedHostUsagePage } from './PairedHostUsagePage.tsx'

/** The usage settings. They share the selected machine with the usage panel. */
export function UsageSettingsPage() {
  const desktopId = useUsagePanelStore((state) => state.desktopId)
  const isCompact = useCompactLayout()
  // In a browser, the window's own host counts as this machine, so show the settings of that host.
  if (isRemoteHttpWebsocketTransport()) return <LocalUsagePage />
  // The page contains this selector only in the compact layout. On wider windows, the machine is selected
  // below the page.
  const selector = isCompact && <MachineRow />
  return desktopId ? (
    <PairedHostUsagePage key={desktopId} connectionId={desktopId} selector={selector} />
  ) : (
    <LocalUsagePage selector={selector} />
  )
}

const LOCAL = 'local'

function MachineRow() {
  const { desktopId, setDesktopId } = useUsagePanelStore()
  const servers = remoteServers((state) => state.servers)
  if (servers.length === 0 && !desktopId) return null
  const machines = servers.map((server) => ({ id: remoteServerConnectionKey(server), label: server.label }))
  return (
    <SettingsRow title={t('Machine')} description={t('Whose usage is shown.')}>
      <div className="w-55 max-w-full">
        <Select
          fullWidth
          aria-label={t('Machine')}
          options={[{ id: LOCAL, label: t('This device') }, ...machines]}
          value={desktopId ?? LOCAL}
          onChange={(id) => setDesktopId(id === LOCAL ? null : id)}
        />
      </div>
    </SettingsRow>
  )
}
