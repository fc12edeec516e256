import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { ComputerIcon } from '../../projects/machines/MachineIcon.tsx'
import { stripDesktopLabelPrefix } from '../../projects/machines/machineLabels.ts'
import { MachineMenu } from '../../projects/machines/MachineMenu.tsx'
import { useSettingsHostServer } from '../../remote/browserClient/useSettingsHostStore.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { HostSchedules, type PageChoices } from './HostSchedules.tsx'

type Props = {
  /** The computer whose schedules are shown, if the surrounding page selects it, as on a phone. */
  desktopId?: string
  onDesktopChange?: (desktopId: string) => void
}

const LOCAL = 'local'
const AT_FIRST: PageChoices = {
  tab: 'schedules',
  filter: 'all',
  search: '',
  inboxFilter: 'unread',
  inboxSearch: '',
}

/**
 * Selects the host whose schedules are shown. Each host has its own page, so that a host's late answer never
 * appears on the page of another one.
 */
export function SchedulesView({ desktopId, onDesktopChange }: Props) {
  const [choices, setChoices] = useState(AT_FIRST)
  const [chosenKey, setChosenKey] = useState<string>()
  const servers = remoteServers((state) => state.servers)
  const bound = useSettingsHostServer()

  // A browser has no host of its own, so the page always shows the schedules of a paired host.
  const isRemote = isRemoteHttpWebsocketTransport()
  const ownKey = desktopId ?? (isRemote && bound ? remoteServerConnectionKey(bound) : LOCAL)
  const hosts = [
    ...(isRemote ? [] : [{ id: LOCAL, label: t('This desktop') }]),
    ...servers
      .filter(({ scopes }) => scopes.includes('session:read'))
      .map((server) => ({
        id: remoteServerConnectionKey(server),
        label: stripDesktopLabelPrefix(server.label),
      })),
  ]
  const key = !desktopId && chosenKey && hosts.some(({ id }) => id === chosenKey) ? chosenKey : ownKey

  const hostMenu = !desktopId && hosts.length > 1 && (
    <MachineMenu
      label={t('Machine')}
      placement="bottom end"
      options={hosts}
      value={key}
      onSelect={setChosenKey}
      trigger={(open) => (
        <Button variant="ghost" className="max-w-48" onPress={open}>
          <ComputerIcon />
          <span className="truncate">{hosts.find(({ id }) => id === key)?.label ?? t('This desktop')}</span>
          <ChevronDown className="text-muted" />
        </Button>
      )}
    />
  )
  return (
    <HostSchedules
      key={key}
      hostKey={key === LOCAL ? undefined : key}
      hostMenu={hostMenu}
      choices={choices}
      onChoose={(change) => setChoices((before) => ({ ...before, ...change }))}
      onDesktopChange={onDesktopChange}
    />
  )
}
