/*
 * Shows one paired host in a modal, with blocks for its connection, update, AI roles, managed
 * environments, projects and removal. The dialog keeps no state of its own: it reads status,
 * projects and update progress from the store under one connection key, and hands that key or the
 * server record to the blocks. The scopes of the pairing and the kind of server decide which
 * blocks appear and what they allow. Closing and removing are left to the caller through the two
 * callbacks.
 */
import { Trash2 } from 'lucide-react'
import { Suspense } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { t } from '../../../frame/text/t.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { SettingsGroup } from '../../../frame/controls/SettingsForm.tsx'
import { remoteServerStatusLabel, stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { RemoteServerStatusDot } from '../../../projects/machines/RemoteServerIcon.tsx'
import { canManageProjects } from '../../../projects/machines/useManageableMachines.ts'
import { HostUpdateRow } from './HostUpdateRow.tsx'
import { RemoteAiRolesBlock } from './RemoteAiRolesBlock.tsx'
import { RemoteProjectAdder } from './RemoteProjectAdder.tsx'
import { RemoteServerDetails } from './RemoteServerDetails.tsx'
import { RemoteServerProjectList } from './RemoteServerProjectList.tsx'
import { ManagedEnvironmentsSection } from '../environments/deferred.ts'
import { isEnvironmentServer, serverPlace } from './serverFacts.ts'
import { ServerTransportIcon } from './ServerTransportIcon.tsx'

/**
 * The modal is fixed open, so onClose must make the caller stop rendering the dialog. Pressing the
 * remove button just calls onRemove, without closing the dialog first; RemoteServerRow does both
 * steps, in that order.
 */
type Props = { server: RemoteServer; onClose: () => void; onRemove: () => void }

export function RemoteServerDialog({ server, onClose, onRemove }: Props) {
  const key = remoteServerConnectionKey(server)
  // Without a runtime entry the host counts as offline and its project list is empty. The phone
  // row differs here, as it falls back to the last known projects.
  const { status = 'offline', projects = [] } = useRemoteServersStore(({ runtime }) => runtime[key]) ?? {}
  const isOnline = status === 'online'
  const canManage = canManageProjects(server)
  // The `in` test looks for the presence of a restart entry, so the entry counts whatever its
  // value is. An entry in hostUpdates counts just when it has a status.
  const hasUpdate = useRemoteServersStore(
    ({ hostUpdates, hostUpdateRestarts }) => Boolean(hostUpdates[key]?.status) || key in hostUpdateRestarts,
  )
  // An update on record keeps the row in place even if the host doesn't report the autoUpdate
  // capability. For example, a host without the capability but with a restart entry still gets the
  // row, provided that this pairing may manage projects. Environment servers don't get it in
  // either case.
  const isUpdatable =
    (server.hostCapabilities?.autoUpdate || hasUpdate) && canManage && !isEnvironmentServer(server)
  // A host that is too old for a connection can still be updated over SSH, so it counts as reachable.
  const isReached = isOnline || (server.transport?.kind === 'ssh' && status === 'error')
  // The update row receives isReached, while the roles block and the project adder receive
  // isOnline. An SSH host in the error state can therefore take an update, but is treated as not
  // online by the other two. The Suspense boundary has no fallback, so the environments section
  // stays blank while it loads and the rest of the dialog remains visible.
  return (
    <Modal
      isOpen
      onOpenChange={onClose}
      size="lg"
      className="max-w-160"
      title={
        <span className="flex flex-col gap-1">
          <span className="flex items-center gap-2">
            <ServerTransportIcon server={server} />
            <span className="min-w-0 truncate">{stripDesktopLabelPrefix(server.label)}</span>
          </span>
          <span className="flex items-center gap-1.5 text-xs font-normal text-muted">
            <RemoteServerStatusDot status={status} />
            {remoteServerStatusLabel(status)}
            <span aria-hidden>·</span>
            <span className="truncate font-mono">{serverPlace(server)}</span>
          </span>
        </span>
      }
    >
      <div className="flex flex-col gap-4">
        <RemoteServerDetails server={server} />
        {isUpdatable && <HostUpdateRow server={server} isOnline={isReached} />}
        <RemoteAiRolesBlock
          connectionKey={key}
          isOnline={isOnline}
          canRead={server.scopes.includes('session:read')}
          canWrite={server.scopes.includes('session:operate')}
        />
        {!isEnvironmentServer(server) && (
          <Suspense>
            <ManagedEnvironmentsSection
              parent={{ kind: 'connection', connectionId: key }}
              parentScopes={server.scopes}
            />
          </Suspense>
        )}
        <SettingsGroup title={t('Projects')}>
          <RemoteServerProjectList connectionKey={key} projects={projects} />
          {canManage ? (
            <RemoteProjectAdder connectionKey={key} isOnline={isOnline} />
          ) : (
            <p className="text-xs text-muted">{t("This pairing isn't allowed to manage projects.")}</p>
          )}
        </SettingsGroup>
        <SettingsGroup>
          <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
            <p className="min-w-0 flex-1 basis-60 text-xs text-muted">
              {t('Its projects and threads disappear from this client, and stay on the host.')}
            </p>
            <Button variant="danger-soft" onPress={onRemove}>
              <Trash2 />
              {t('Remove host')}
            </Button>
          </div>
        </SettingsGroup>
      </div>
    </Modal>
  )
}
