/*
 * Lists the ports on which programs of this machine accept connections, and lets the user open a
 * port's page, copy its address or stop its process. `useLocalPorts` loads the list through the
 * host, and both Retry and an answered close request ask `usePortsStore` for a refresh. The view
 * holds the open menu and the port that awaits confirmation. `menuOf` builds the menu's entries
 * and `act` carries out the chosen one by its id, except that closing first goes through the
 * dialog to `closeProcess`.
 */
import { Copy, Ellipsis, ExternalLink, Globe, Link, Network, Square } from 'lucide-react'
import { type MouseEvent, useState } from 'react'
import type { LocalListeningPort } from '../../contracts/procedures/groups/desktop.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ContextMenu } from '../../frame/controls/menu/ContextMenu.tsx'
import type { ContextMenuEntry, MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { t } from '../../frame/text/t.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { toast } from '../../frame/toast/toast.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { useLoaded } from '../../frame/util/useLoaded.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { portAddress } from './forwardAddresses.ts'
import { useLoadingMark, usePortsStore } from './usePortsStore.ts'

/**
 * Keeps the port together with the position, so the menu acts on the port for which it was opened,
 * even if the list is reloaded meanwhile.
 */
type OpenMenu = { port: LocalListeningPort; position: MenuPosition }

/** Shows the ports of this machine in the desktop app. */
export function LocalPortsView() {
  const { listed, error } = useLocalPorts()
  const isLoading = usePortsStore((state) => state.loading)
  const [menu, setMenu] = useState<OpenMenu>()
  const [closing, setClosing] = useState<LocalListeningPort>()
  // One flag for the whole view. While a process is being closed, the dialog can't be dismissed
  // and the menu's close entry is disabled for all ports.
  const [isClosing, setIsClosing] = useState(false)
  const { requestRefresh } = usePortsStore.getState()

  // Needs both the pid and the start time, because a system can give the pid of an ended process
  // to a new one. If the host answers that nothing was closed, the user gets a warning, but the
  // dialog still closes and the list is refreshed. If the call fails, the dialog stays open so
  // that the user can try again.
  async function closeProcess({ port, address, pid, processStartedAt }: LocalListeningPort): Promise<void> {
    if (isClosing || pid === undefined || processStartedAt === undefined) return
    setIsClosing(true)
    try {
      const { closed } = await callHost('closeLocalPort', { port, address, pid, processStartedAt })
      if (!closed) toast.warning(t("The process wasn't closed."))
      setClosing(undefined)
      requestRefresh()
    } catch (failure) {
      showFailure(failure)
    } finally {
      setIsClosing(false)
    }
  }

  // Comes before the check of `listed`, because a failed first load has no list and would
  // otherwise show the loader forever.
  if (error !== undefined) {
    return (
      <EmptyState title={t("The ports couldn't be listed.")} description={<span role="alert">{error}</span>}>
        <Button variant="secondary" isDisabled={isLoading} onPress={requestRefresh}>
          {t('Retry')}
        </Button>
      </EmptyState>
    )
  }
  if (!listed) return <CenteredLoader size="md" />
  const { ports, machineName } = listed
  // The focused thread may be on another machine, even on one with the same name.
  const machine = <span className="block">{t('Machine: {name} (this one)', { name: machineName })}</span>
  if (ports.length === 0)
    return (
      <EmptyState icon={Network} title={t('No programs are listening on a port.')} description={machine} />
    )
  return (
    <div className="flex size-full flex-col overflow-y-auto px-2 pb-2">
      <p className="px-2 pt-1 pb-2 text-xs text-muted">
        {t('Programs on this machine that accept connections.')}
        {machine}
      </p>
      <ul className="flex flex-col">
        {ports.map((port) => (
          <PortRow
            key={`${portAddress(port)} ${port.pid}`}
            port={port}
            onOpen={() => openPort(port)}
            onMenu={(position) => setMenu({ port, position })}
          />
        ))}
      </ul>
      <ContextMenu
        position={menu?.position}
        items={menu ? menuOf(menu.port, isClosing) : []}
        onClose={() => setMenu(undefined)}
        onAction={(action) => {
          if (menu) act(action, menu.port, setClosing)
        }}
      />
      {closing && (
        <ConfirmDialog
          isOpen
          title={t('Close port {port}?', { port: String(closing.port) })}
          body={
            <>
              {t('{process} (process {pid}) will be stopped. Unsaved work in it will be lost.', {
                process: closing.processName ?? String(closing.pid),
                pid: String(closing.pid),
              })}
              {machine}
            </>
          }
          confirmLabel={t('Close process')}
          isPending={isClosing}
          onConfirm={() => void closeProcess(closing)}
          onClose={() => {
            // Keeps the dialog open while the host is working. `closeProcess` removes it after an
            // answer.
            if (!isClosing) setClosing(undefined)
          }}
        />
      )}
    </div>
  )
}

/**
 * Passes `refreshVersion` to the loader, so a new version asks for a new list. The loading state
 * goes to `useLoadingMark` instead of the result, and the view reads `loading` from the store. An
 * error becomes translated text, while undefined still means that there is none.
 */
function useLocalPorts() {
  const refreshVersion = usePortsStore((state) => state.refreshVersion)
  const {
    value: listed,
    error,
    isLoading,
  } = useLoaded('ports', () => callHost('listLocalPorts'), {
    version: refreshVersion,
  })
  useLoadingMark(isLoading)
  return { listed, error: error === undefined ? undefined : translateErrorMessage(error) }
}

type RowProps = { port: LocalListeningPort; onOpen: () => void; onMenu: (position: MenuPosition) => void }

/**
 * Without a url, the main button is disabled, but the menu still opens, because the address can be
 * copied and the process may be closable.
 */
function PortRow({ port, onOpen, onMenu }: RowProps) {
  const address = portAddress(port)
  const handleContextMenu = (event: MouseEvent) => {
    // Keeps the browser's own context menu from opening along with this one.
    event.preventDefault()
    onMenu({ x: event.clientX, y: event.clientY })
  }
  return (
    <li
      className="group flex items-center rounded-md pr-1 hover:bg-row-hover"
      onContextMenu={handleContextMenu}
    >
      <button
        type="button"
        disabled={!port.url}
        className="flex min-w-0 flex-1 flex-col rounded-md px-2 py-1.5 text-start ring-focus outline-none ring-inset focus-visible:ring-2"
        onClick={onOpen}
      >
        <span className="max-w-full truncate text-sm tabular-nums">{address}</span>
        <span className="max-w-full truncate text-xs text-muted tabular-nums">
          {port.processName ?? t('Unknown process')}
          {port.pid !== undefined && ` · ${port.pid}`}
        </span>
      </button>
      {port.url && (
        <Globe aria-label={t('Serves a web page')} className="mx-1.5 size-4 shrink-0 text-muted" />
      )}
      <IconButton
        size="sm"
        label={t('Actions for port {port}', { port: String(port.port) })}
        tooltip={false}
        onPress={({ target }) => {
          // The rectangle is measured from the viewport, like `clientX` and `clientY` above. A
          // button that ends at 300 from the left and 80 from the top opens the menu at x 300, y
          // 80.
          const { right, bottom } = target.getBoundingClientRect()
          onMenu({ x: right, y: bottom })
        }}
      >
        <Ellipsis />
      </IconButton>
    </li>
  )
}

/**
 * The entry for the built-in browser is left out if the client lacks one, while entries that need
 * a url stay visible but disabled. Closing depends on `canClose` and not on the url, so a port
 * without a web page can still be closed. The ids must match those in `act`.
 */
function menuOf({ url, canClose }: LocalListeningPort, isClosing: boolean): ContextMenuEntry[] {
  const isDisabled = !url
  return [
    ...(hasClientCapability('nativeBrowserWebContents')
      ? [{ id: 'embedded', label: t('Open in the built-in browser'), icon: <Globe />, isDisabled }]
      : []),
    { id: 'system', label: t('Open in the default browser'), icon: <ExternalLink />, isDisabled },
    { id: 'link', label: t('Copy link'), icon: <Link />, isDisabled },
    { id: 'address', label: t('Copy address'), icon: <Copy /> },
    { type: 'separator' },
    {
      id: 'close',
      label: t('Close process'),
      icon: <Square />,
      variant: 'danger',
      isDisabled: !canClose || isClosing,
    },
  ]
}

/**
 * Closing only hands the port to `askToClose`, which opens the dialog; nothing is stopped here. An
 * id that isn't listed does nothing.
 */
function act(action: string, port: LocalListeningPort, askToClose: (port: LocalListeningPort) => void): void {
  if (action === 'embedded') openPort(port)
  else if (action === 'system') openInSystemBrowser(port)
  else if (action === 'link') copy(port.url)
  else if (action === 'address') copy(portAddress(port))
  else if (action === 'close') askToClose(port)
}

/**
 * Serves both a click on a row and the menu's first entry. A row doesn't know which browsers the
 * client has, so the fallback to the default browser is decided here.
 */
function openPort(port: LocalListeningPort): void {
  if (!port.url) return
  if (!hasClientCapability('nativeBrowserWebContents')) return openInSystemBrowser(port)
  callHost('browserCreateTab', { url: port.url, activate: true, reveal: true }).catch(showFailure)
}

/**
 * Checks the url itself, because the menu also calls it without going through `openPort`.
 */
function openInSystemBrowser({ url }: LocalListeningPort): void {
  if (url) callHost('openExternalNative', url).catch(showFailure)
}

/**
 * Accepts undefined because a port may have no url, and then shows no message. The success message
 * waits until the text has been copied.
 */
function copy(text: string | undefined): void {
  if (text) copyText(text).then(() => toast.success(t('Copied')), showFailure)
}
