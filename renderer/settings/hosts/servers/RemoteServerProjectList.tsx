/*
 * Lists the projects of one host and lets the user choose which of them this client shows. The
 * store keeps the excluded project ids for each connection; the list turns them into one isSynced
 * flag per row, and the button in a row writes the opposite value back to the store.
 */
import { EyeOff, Folder, Plus } from 'lucide-react'
import { locationHostPath } from '../../../contracts/records/projects/location.ts'
import { isHomeProject, type Project } from '../../../contracts/records/projects/project.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { isRemoteProjectSynced } from '../../../remote/servers/availability.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { SettingsBadge } from '../../../frame/controls/SettingsForm.tsx'
import { PathText } from '../../../projects/dialogs/PathText.tsx'

type Props = {
  connectionKey: string
  /** The host's projects, with the ids that the host uses, not this client's. */
  projects: readonly Project[]
}

export function RemoteServerProjectList({ connectionKey, projects }: Props) {
  // Looked up by connection, because the project ids are the host's own and have meaning just
  // within that host.
  const excludedIds = useRemoteServersStore((state) => state.excludedProjectIds[connectionKey])
  const rows = projects.filter((project) => !isHomeProject(project))
  // Tested after the filter, so a host whose sole project is its home project also gets this text
  // instead of an empty list.
  if (rows.length === 0) return <p className="text-sm text-muted">{t('No projects')}</p>
  return (
    <ul>
      {rows.map((project) => (
        <RemoteServerProjectRow
          key={project.id}
          connectionKey={connectionKey}
          project={project}
          isSynced={isRemoteProjectSynced(project.id, excludedIds)}
        />
      ))}
    </ul>
  )
}

type RowProps = { connectionKey: string; project: Project; isSynced: boolean }

function RemoteServerProjectRow({ connectionKey, project, isSynced }: RowProps) {
  // Sends the wanted state, not a request to flip it: a row that is shown sends false, and a
  // hidden one sends true.
  const toggle = () =>
    useRemoteServersStore.getState().setRemoteProjectSynced(connectionKey, project.id, !isSynced)
  // A hidden project stays in the list, dimmed and with a badge, because this is where it can be
  // brought back. The hide button appears on hover or focus, but stays visible for coarse
  // pointers, which can't hover.
  return (
    <li className="group flex items-center gap-2 py-1">
      <Folder aria-hidden className={`size-4 shrink-0 text-muted ${isSynced ? '' : 'opacity-45'}`} />
      <div className="min-w-0 flex-1">
        <p className={`flex items-center gap-2 text-sm ${isSynced ? '' : 'text-muted'}`}>
          <span className="truncate">{project.name}</span>
          {!isSynced && <SettingsBadge>{t('Not shown here')}</SettingsBadge>}
        </p>
        <p className="flex font-mono text-xs text-muted">
          <PathText path={locationHostPath(project.location)} />
        </p>
      </div>
      {isSynced ? (
        <IconButton
          size="sm"
          label={t('Stop showing here')}
          className="opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 hover:text-danger pointer-coarse:opacity-100"
          onPress={toggle}
        >
          <EyeOff />
        </IconButton>
      ) : (
        <IconButton size="sm" label={t('Show here')} onPress={toggle}>
          <Plus />
        </IconButton>
      )}
    </li>
  )
}
