/*
 * Shows one paired host as a row of the phone list, with sheets for its actions and its projects
 * and an inline field for its name. One state value says which of these is open, so two can't show
 * at once. A chosen menu entry goes through choose, which closes the sheet and then opens the next
 * view, calls back to the page or starts the removal. Status, message and projects come from the
 * store under the host's connection key.
 */
import { Folder, Pencil, QrCode, Settings, Trash2 } from 'lucide-react'
import { Suspense, useState } from 'react'
import { InlineRenameField } from '../../../frame/controls/InlineRenameField.tsx'
import { SheetMenuList } from '../../../frame/controls/menu/SheetMenuList.tsx'
import type { ContextMenuItem } from '../../../frame/controls/menu/contextMenuEntry.ts'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { useLongPress } from '../../../frame/controls/useLongPress.ts'
import { t } from '../../../frame/text/t.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { remoteServerStatusLabel, stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { RemoteServerStatusDot } from '../../../projects/machines/RemoteServerIcon.tsx'
import { ProjectsManagerSheet } from '../../../projects/phone/ProjectsManagerSheet.tsx'
import { ManagedEnvironmentsSection } from '../environments/deferred.ts'
import { pairEnvironmentAgain } from './pairEnvironmentAgain.ts'
import { RemoteServerDetails } from './RemoteServerDetails.tsx'
import { isEnvironmentServer, serverPlace } from './serverFacts.ts'
import { ServerTransportIcon } from './ServerTransportIcon.tsx'
import { useServerRemoval } from './useServerRemoval.tsx'

type Props = {
  server: RemoteServer
  /**
   * Receives the connection key, not the server record. When the callback is missing, the settings
   * entry is left out of the menu.
   */
  onOpenDesktopSettings?: ((connectionKey: string) => void) | undefined
  /**
   * Receives the server's endpoint, which RemoteServersPhonePage hands to its pairing sheet as the
   * initial value. Environment servers don't come this way, because choose sends them to
   * pairEnvironmentAgain.
   */
  onPairAgain: (endpoint: string) => void
}

/** A paired host on a phone. Tapping it opens its actions. */
export function RemoteServerPhoneRow({ server, onOpenDesktopSettings, onPairAgain }: Props) {
  // Undefined means that just the row is visible. The rename value swaps the row's button for a
  // text field, while the other two values open a sheet.
  const [shown, setShown] = useState<'actions' | 'projects' | 'rename'>()
  const key = remoteServerConnectionKey(server)
  const host = useRemoteServersStore(({ runtime }) => runtime[key])
  // Fills the project sheet when the runtime entry is missing or carries no project list. An empty
  // list in the runtime entry is kept, since `??` passes over null and undefined alone.
  const lastKnownProjects = useRemoteServersStore((state) => state.lastKnownProjects[key])
  // Opens the same sheet as a tap. The hook's props are spread after onClick on the button, so a
  // prop of the same name from the hook would replace the click handler; keep that order in mind
  // when changing either.
  const longPress = useLongPress(() => setShown('actions'))
  // The question element is rendered at the end of the row, outside the sheets, so it can still
  // appear after choose has closed the action sheet.
  const { remove, question } = useServerRemoval(server, true)
  const status = host?.status ?? 'offline'
  const name = stripDesktopLabelPrefix(server.label)
  const close = () => setShown(undefined)
  // Host settings are disabled unless the host is online. Pair again is offered in each state
  // here, whereas RemoteServerRow offers it just for environment servers in the error state.
  const entries: ContextMenuItem[] = [
    { id: 'projects', label: t('Projects'), icon: <Folder /> },
    ...(onOpenDesktopSettings
      ? [{ id: 'settings', label: t('Host settings'), icon: <Settings />, isDisabled: status !== 'online' }]
      : []),
    { id: 'pair', label: t('Pair again'), icon: <QrCode /> },
    { id: 'rename', label: t('Rename'), icon: <Pencil /> },
    { id: 'remove', label: t('Remove host'), icon: <Trash2 />, variant: 'danger' },
  ]
  function choose(action: string): void {
    // Closing must come before the next line. React batches both updates and the last one wins:
    // choosing projects sets undefined and then 'projects', so the sheet changes without a render
    // in between. In the reverse order the new view would never open.
    close()
    if (action === 'projects' || action === 'rename') setShown(action)
    if (action === 'settings') onOpenDesktopSettings?.(key)
    if (action === 'pair') {
      if (isEnvironmentServer(server)) pairEnvironmentAgain(server)
      else onPairAgain(server.endpoint)
    }
    if (action === 'remove') remove()
  }

  const isLive = status === 'online' || status === 'connecting'
  // Shared by the button and the rename variant, so the row looks the same in both. React writes
  // data-live as an empty attribute for a live host and omits it when the value is undefined,
  // which lets a style test for its presence.
  const row = { className: 'm-sheet-action w-full', 'data-live': isLive ? '' : undefined }
  return (
    <li>
      {shown === 'rename' ? (
        <div {...row}>
          <ServerTransportIcon server={server} />
          <InlineRenameField
            ariaLabel={t('Host name')}
            initialValue={name}
            onCancel={close}
            onCommit={(label) => {
              useRemoteServersStore.getState().renameServer(key, label)
              close()
            }}
          />
        </div>
      ) : (
        <button type="button" {...row} aria-label={name} onClick={() => setShown('actions')} {...longPress}>
          <ServerTransportIcon server={server} />
          <span className="flex min-w-0 flex-1 flex-col">
            <span className="truncate">{name}</span>
            <span className="flex items-center gap-1.5 text-xs text-muted">
              <RemoteServerStatusDot status={status} />
              <span className="truncate">{serverPlace(server)}</span>
              <span className="shrink-0">· {remoteServerStatusLabel(status)}</span>
            </span>
            {status === 'error' && host?.message && (
              <span className="text-xs text-danger">{host.message}</span>
            )}
          </span>
        </button>
      )}
      {shown === 'actions' && (
        <MobileSheet label={name} closeLabel={t('Close')} onClose={close}>
          <div className="m-sheet-head">{name}</div>
          <div className="overflow-y-auto">
            <div className="px-4 pb-2">
              <RemoteServerDetails server={server} />
            </div>
            {!isEnvironmentServer(server) && (
              <div className="px-4 pb-2">
                <Suspense>
                  <ManagedEnvironmentsSection
                    compact
                    parent={{ kind: 'connection', connectionId: key }}
                    parentScopes={server.scopes}
                  />
                </Suspense>
              </div>
            )}
            <SheetMenuList entries={entries} onChoose={choose} />
            <p className="px-4 pt-1 text-xs text-muted">
              {t('Its projects and threads disappear from this client, and stay on the host.')}
            </p>
          </div>
        </MobileSheet>
      )}
      {shown === 'projects' && (
        <ProjectsManagerSheet
          presentation="sheet"
          server={server}
          projects={host?.projects ?? lastKnownProjects ?? []}
          isOnline={status === 'online'}
          onClose={close}
        />
      )}
      {question}
    </li>
  )
}
