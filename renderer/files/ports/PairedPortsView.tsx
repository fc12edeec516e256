/*
 * Shows the paired host's ports: those already forwarded, with a menu for each, and those merely
 * detected, which a press forwards. PairedPortsView first settles whether there is a host and
 * whether its scopes permit forwarding, so HostPortsView can assume both. The lists and actions
 * come from usePortForwards. usePortsStore carries button presses as rising counters: a new
 * refreshVersion makes the hook reload, and a new manualForwardVersion opens the dialog for typing
 * a port. In the compact layout this view draws the buttons for both itself.
 */
import { CircleX, Copy, ExternalLink, Link, Network, Plus, RefreshCw, Unplug } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { PortForward } from '../../contracts/records/hosts/forwardedPort.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import type { ContextMenuEntry, MenuPosition } from '../../frame/controls/menu/contextMenuEntry.ts'
import { ResponsiveContextMenu } from '../../frame/controls/menu/ResponsiveContextMenu.tsx'
import { t } from '../../frame/text/t.ts'
import { machineNameOf } from '../../remote/servers/machineNameOf.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { MobileCircleButton } from '../../shell/phone/pageSlots.tsx'
import { isDirectPlainHttpEndpoint } from './forwardAddresses.ts'
import { ManualForwardDialog } from './ManualForwardDialog.tsx'
import { DetectedPortRow, PortForwardRow } from './portRows.tsx'
import { canForwardPorts, selectPortsServer } from './portsServer.ts'
import { usePortForwards } from './usePortForwards.ts'
import { usePortsStore } from './usePortsStore.ts'

export function PairedPortsView() {
  // useShallow keeps the previous server object while its fields are shallowly equal, so unrelated
  // changes to the remote servers don't render this view again.
  const server = remoteServers(useShallow(selectPortsServer))
  if (!server) {
    return (
      <EmptyState
        icon={Network}
        title={t('No paired host')}
        description={t('Pair a host to see its ports.')}
      />
    )
  }
  if (!canForwardPorts(server)) {
    return (
      <EmptyState
        icon={Network}
        title={t("This pairing isn't allowed to forward ports.")}
        description={t('Pair again with a link that includes this permission.')}
      />
    )
  }
  // The key remounts the view when the connection changes. Without it, an open menu, a busy mark
  // or seenVersion from one host would carry over to the next.
  return <HostPortsView key={remoteServerConnectionKey(server)} server={server} />
}

/**
 * Holds the forward itself and not just its id, so the menu keeps its title and entries even if a
 * reload drops the port from the list in the meantime.
 */
type ChosenForward = { forward: PortForward; position: MenuPosition }

function HostPortsView({ server }: { server: RemoteServer }) {
  const isCompact = useCompactLayout()
  // The focused thread may be on another host.
  const machine = machineNameOf(remoteServerConnectionKey(server))
  const { ports, error, busy, ...actions } = usePortForwards(server)
  const [chosen, setChosen] = useState<ChosenForward>()
  // The counters and the loading flag are shared with the buttons in the header. While
  // refreshVersion is still 0, nobody has asked for a refresh, so the floating button is disabled
  // during the load but shows no progress.
  const { refreshVersion, manualForwardVersion, loading, requestRefresh, requestManualForward } =
    usePortsStore()
  // Starts at the current count so that a request made before this view was mounted doesn't open
  // the dialog. For example, mounting at 2 stores 2 and shows nothing, a press raises the store to
  // 3 and shows the dialog, and closing it records 3.
  const [seenVersion, setSeenVersion] = useState(manualForwardVersion)

  const forwards = ports?.forwards ?? []
  const forwardedPorts = new Set(forwards.map(({ targetPort }) => targetPort))
  // Leaves out detected ports that are already forwarded, so that none is listed twice. With 3000
  // and 5173 detected and a forward whose targetPort is 3000, just 5173 remains. The match uses
  // targetPort, not listenPort.
  const detected = (ports?.detected ?? []).filter(({ port }) => !forwardedPorts.has(port))
  const titleOf = ({ targetPort }: PortForward) => t('Port {port}', { port: String(targetPort) })

  // The action names are the ids set in menuOf, so a new menu entry needs a branch here too. An
  // unknown id does nothing.
  function act(action: string, forward: PortForward): void {
    if (action === 'open') actions.open(forward)
    else if (action === 'link') actions.copyForwardLink(forward)
    else if (action === 'raw') actions.copyRawAddress(forward)
    else if (action === 'stop') actions.stop(forward)
  }
  // Each entry compares the id of the running action with this forward's id, so work on one port
  // doesn't disable the menu of another. Both copy entries look at busy.copying and are therefore
  // disabled together. The raw address is offered only when the endpoint is direct plain HTTP.
  const menuOf = ({ id }: PortForward): ContextMenuEntry[] => [
    { id: 'open', label: t('Open'), icon: <ExternalLink />, isDisabled: busy.opening === id },
    { id: 'link', label: t('Copy link'), icon: <Link />, isDisabled: busy.copying === id },
    ...(isDirectPlainHttpEndpoint(server.endpoint)
      ? [{ id: 'raw', label: t('Copy address and ticket'), icon: <Copy />, isDisabled: busy.copying === id }]
      : []),
    {
      id: 'stop',
      label: t('Stop forwarding'),
      icon: <CircleX />,
      variant: 'danger',
      isDisabled: busy.stopping === id,
    },
  ]

  // An error takes precedence over a list that is still held, and the loader appears only when
  // there is neither. The hook withholds the error while it loads, so the error page gives way
  // during a retry. The section of detected ports stays when both lists are empty, to show its
  // hint, but goes when everything detected is already forwarded.
  return (
    <div className="relative flex size-full min-h-0 flex-col">
      {error !== undefined ? (
        <EmptyState
          icon={Unplug}
          title={t("The ports couldn't be listed.")}
          description={<span role="alert">{error}</span>}
        >
          <Button variant="secondary" onPress={actions.read}>
            {t('Retry')}
          </Button>
        </EmptyState>
      ) : !ports ? (
        <CenteredLoader size="md" />
      ) : (
        <div
          className={`flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto px-2 ${isCompact ? 'pt-2 pb-20' : 'pb-2'}`}
        >
          <p className="px-2 pt-1 text-xs text-muted">
            {t('Open a page that runs on the host in this browser.')}
            {machine && (
              <span className="block">{t('Machine: {currentLabel}', { currentLabel: machine })}</span>
            )}
          </p>
          {forwards.length > 0 && (
            <Section title={t('Forwarded')}>
              {forwards.map((forward) => (
                <PortForwardRow
                  key={forward.id}
                  forward={forward}
                  title={titleOf(forward)}
                  compact={isCompact}
                  meta={t('Open as port {port} of the host', { port: String(forward.listenPort) })}
                  opening={busy.opening === forward.id}
                  onOpen={() => actions.open(forward)}
                  onActions={(position = { x: 0, y: 0 }) => setChosen({ forward, position })}
                />
              ))}
            </Section>
          )}
          {(detected.length > 0 || forwards.length === 0) && (
            <Section title={t('Found on the host')}>
              {detected.map((port) => (
                <DetectedPortRow
                  key={port.port}
                  port={port}
                  compact={isCompact}
                  busy={busy.starting === port.port}
                  onForward={() => actions.start(port.port)}
                />
              ))}
              {detected.length === 0 && (
                <EmptyState
                  icon={Network}
                  title={t('No programs are listening on a port.')}
                  description={t('Start a development server, then refresh.')}
                />
              )}
            </Section>
          )}
        </div>
      )}
      {isCompact && (
        <div className="pointer-events-none absolute inset-x-4 bottom-[max(1rem,env(safe-area-inset-bottom))] flex justify-between *:pointer-events-auto">
          <MobileCircleButton
            aria-label={t('Refresh')}
            className="quorvane-floating-chrome"
            isDisabled={loading}
            isPending={loading && refreshVersion > 0}
            onPress={requestRefresh}
          >
            <RefreshCw />
          </MobileCircleButton>
          <MobileCircleButton
            variant="primary"
            aria-label={t('Forward a port')}
            onPress={requestManualForward}
          >
            <Plus />
          </MobileCircleButton>
        </div>
      )}
      <ResponsiveContextMenu
        position={chosen?.position}
        label={chosen ? titleOf(chosen.forward) : ''}
        items={chosen ? menuOf(chosen.forward) : []}
        onClose={() => setChosen(undefined)}
        onAction={(action) => {
          // The menu has no entries without a chosen forward, so this check mainly narrows the
          // type for act.
          if (chosen) act(action, chosen.forward)
        }}
      />
      {manualForwardVersion !== seenVersion && (
        <ManualForwardDialog onForward={actions.start} onClose={() => setSeenVersion(manualForwardVersion)} />
      )}
    </div>
  )
}

/**
 * Draws the heading even without rows, so the caller decides whether an empty group appears.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col">
      <h3 className="px-2 pb-1 text-xs font-medium text-muted">{title}</h3>
      {children}
    </section>
  )
}
