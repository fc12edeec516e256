/*
 * Shows one paired host as a row of the settings list, with a details dialog, an actions menu and
 * a form for a new name. Local state says which of these is open, while status and message come
 * from the store under the host's connection key. Menu choices go through choose, and the dialog's
 * remove button ends in the same removal hook as the menu entry.
 */
import { Ellipsis, Link2, Pencil, RefreshCw, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import type { MenuPosition } from '../../../frame/controls/menu/contextMenuEntry.ts'
import { ContextMenu } from '../../../frame/controls/menu/ContextMenu.tsx'
import { t } from '../../../frame/text/t.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { SidebarButton } from '../../../sidebar/SidebarButton.tsx'
import { remoteServerStatusLabel, stripDesktopLabelPrefix } from '../../../projects/machines/machineLabels.ts'
import { RemoteServerStatusDot } from '../../../projects/machines/RemoteServerIcon.tsx'
import { PageTextField } from './PageTextField.tsx'
import { pairEnvironmentAgain } from './pairEnvironmentAgain.ts'
import { RemoteServerDialog } from './RemoteServerDialog.tsx'
import { isEnvironmentServer, otherServerLabel, serverPlace } from './serverFacts.ts'
import { ServerTransportIcon } from './ServerTransportIcon.tsx'
import { useServerRemoval } from './useServerRemoval.tsx'

/** A paired host in the list. Pressing it opens its details. */
export function RemoteServerRow({ server }: { server: RemoteServer }) {
  const [isOpen, setOpen] = useState(false)
  // Undefined means that no rename is under way. An empty string is a rename whose field has been
  // cleared, so the form is shown on a comparison with undefined; a plain truth test would close
  // it as soon as the user deleted the last character.
  const [newName, setNewName] = useState<string>()
  // Holds the place of the open menu. Closing the menu sets it back to undefined.
  const [menu, setMenu] = useState<MenuPosition>()
  // The busy flag disables the Refresh entry while a refresh from this row runs, as does the
  // connecting status. The spinning icon follows the status alone.
  const refresh = useAsyncOperation()
  const key = remoteServerConnectionKey(server)
  const { status = 'offline', message } = useRemoteServersStore(({ runtime }) => runtime[key]) ?? {}
  const { remove, question } = useServerRemoval(server, false)
  const { renameServer, refreshServer } = useRemoteServersStore.getState()
  const name = stripDesktopLabelPrefix(server.label)
  const otherLabel = otherServerLabel(server)

  function choose(action: string): void {
    // Starts from the name that the row shows, after stripDesktopLabelPrefix, and not from the raw
    // label.
    if (action === 'rename') setNewName(name)
    if (action === 'refresh') refresh.run(() => refreshServer(key))
    // Needs no check of the server's kind, because the menu offers this entry just for environment
    // servers in the error state.
    if (action === 'pair') pairEnvironmentAgain(server)
    if (action === 'remove') remove()
  }
  // Runs on Enter and on the Save button. Save is disabled for a blank name but Enter isn't, so
  // the test below is what stops a blank name there. Typing "  lab " stores "lab", while three
  // spaces trim to an empty string, return early and leave the form open.
  function rename(): void {
    const label = newName?.trim()
    if (!label) return
    renameServer(key, label)
    setNewName(undefined)
  }
  const isConnecting = status === 'connecting'
  return (
    <li>
      <SidebarButton
        icon={<ServerTransportIcon server={server} />}
        label={
          <span className="flex items-center gap-2">
            <RemoteServerStatusDot status={status} />
            <span className="truncate font-medium">{name}</span>
            {status !== 'online' && (
              <span className="shrink-0 text-muted">{remoteServerStatusLabel(status)}</span>
            )}
            {otherLabel && <span className="truncate text-muted">{otherLabel}</span>}
            <span className="truncate text-muted">{serverPlace(server)}</span>
          </span>
        }
        onPress={() => setOpen(true)}
        suffix={
          <IconButton
            size="sm"
            label={t('Actions')}
            aria-haspopup="menu"
            onPress={({ target }) => {
              // The menu opens 4 pixels below the button, aligned with its left edge. A button
              // with left 300 and bottom 120 gives x 300 and y 124, measured from the viewport.
              const { left, bottom } = target.getBoundingClientRect()
              setMenu({ x: left, y: bottom + 4 })
            }}
          >
            <Ellipsis />
          </IconButton>
        }
      />
      {status === 'error' && message && <p className="pb-1 pl-8 text-xs text-danger">{message}</p>}
      <ContextMenu
        position={menu}
        items={[
          { id: 'rename', label: t('Rename'), icon: <Pencil /> },
          {
            id: 'refresh',
            label: t('Refresh'),
            icon: <RefreshCw className={isConnecting ? 'animate-spin motion-reduce:animate-none' : ''} />,
            isDisabled: isConnecting || refresh.busy,
          },
          ...(status === 'error' && isEnvironmentServer(server)
            ? [{ id: 'pair', label: t('Pair again'), icon: <Link2 /> }]
            : []),
          { id: 'remove', label: t('Remove'), icon: <Trash2 />, variant: 'danger' },
        ]}
        onAction={choose}
        onClose={() => setMenu(undefined)}
      />
      {newName !== undefined && (
        <div className="flex items-center gap-2 py-1 pl-8">
          <PageTextField
            inputRef={selectOnce}
            ariaLabel={t('Name')}
            placeholder={name}
            value={newName}
            onChange={setNewName}
            onEnter={rename}
            onEscape={() => setNewName(undefined)}
          />
          <Button isDisabled={!newName.trim()} onPress={rename}>
            {t('Save')}
          </Button>
          <Button variant="ghost" onPress={() => setNewName(undefined)}>
            {t('Cancel')}
          </Button>
        </div>
      )}
      {isOpen && (
        <RemoteServerDialog
          server={server}
          onClose={() => setOpen(false)}
          onRemove={() => {
            // The dialog closes before the removal starts, so that a question from the removal
            // hook doesn't have to share the screen with the open modal. The question is rendered
            // beside the dialog, not within it, and so survives the closing.
            setOpen(false)
            remove()
          }}
        />
      )}
      {question}
    </li>
  )
}

/** Selects the text in the next frame, after the closing menu has returned the focus to its button. */
const selectOnce = (input: HTMLInputElement | null) => {
  // React calls a ref callback with null when the element goes away, hence the test. The function
  // sits at module level to keep one identity across renders: a new function on each render would
  // make React call it again, and the text would be selected anew after each keystroke.
  if (input) requestAnimationFrame(() => input.select())
}
