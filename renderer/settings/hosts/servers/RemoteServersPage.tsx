/*
 * Lists the paired hosts on the settings page and places the controls for adding another one below
 * them. The page owns the add mode and shares it with AddServerControls, so the text for an empty
 * list gives way once a mode is chosen.
 */
import { useState } from 'react'
import { t } from '../../../frame/text/t.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { rowProps } from '../../search/defineRows.ts'
import { PAGE_ROWS } from '../../search/rows/pages.ts'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { typedSshMachine } from '../environments/typedMachines.ts'
import { AddServerControls, type AddMode } from './AddServerControls.tsx'
import { RemoteServerRow } from './RemoteServerRow.tsx'
import { useConnectAllOnce } from './useConnectAllOnce.ts'

export function RemoteServersPage() {
  const servers = useRemoteServersStore((state) => state.servers)
  // The initializer runs on mount alone. If a typed SSH machine is still held, the page opens in
  // SSH mode; otherwise no mode is chosen.
  const [mode, setMode] = useState<AddMode>(() => typedSshMachine.read() && 'ssh')
  useConnectAllOnce()
  return (
    <SettingsPage {...rowProps(PAGE_ROWS.hosts)}>
      <ul className="space-y-px">
        {servers.map((server) => (
          <RemoteServerRow key={remoteServerConnectionKey(server)} server={server} />
        ))}
      </ul>
      {servers.length === 0 && !mode && (
        <p className="text-sm text-muted">{t('No paired host is available.')}</p>
      )}
      <AddServerControls mode={mode} onModeChange={setMode} />
    </SettingsPage>
  )
}
