/*
 * Renders the connection facts of one paired host, then a collapsible list of the permissions
 * granted to this device. The live status and message come from the store's runtime entry under
 * the host's connection key, while the other facts are read from the server record that the caller
 * passes in. The reconnect button runs through the async operation hook, whose busy flag and error
 * are merged with the store's status and message into one spinner and one error line.
 */
import { ChevronRight, RefreshCw } from 'lucide-react'
import { type ReactNode, useId } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { useAsyncOperation } from '../../../frame/util/useAsyncOperation.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import type { RemoteServer } from '../../../remote/servers/types.ts'
import { SETTINGS_HEADING_CLASS } from '../../../frame/controls/SettingsForm.tsx'
import { remoteServerStatusLabel } from '../../../projects/machines/machineLabels.ts'
import { isEnvironmentServer, SCOPE_LABELS, serverAddress, serverTransportLabel } from './serverFacts.ts'

/** Shows how a host is connected, and the permissions of this device. */
export function RemoteServerDetails({ server }: { server: RemoteServer }) {
  const headingId = useId()
  const key = remoteServerConnectionKey(server)
  // The runtime map may have no entry for this host. The empty object then stands in, so the host
  // shows as offline without a message.
  const { status = 'offline', message } = useRemoteServersStore(({ runtime }) => runtime[key]) ?? {}
  // In the error line at the bottom, an error from this button's own run goes before the store's
  // message. The store's message shows just for the error and offline states, so one that is still
  // set while the host connects stays hidden.
  const { busy, error, run } = useAsyncOperation()
  // Busy covers a reconnect started here, and the status covers an attempt started elsewhere.
  // Either one disables the button, so a press can't add a second reconnect.
  const isConnecting = busy || status === 'connecting'
  const { scopes } = server
  return (
    <section aria-labelledby={headingId} className="flex flex-col gap-2">
      <div className="flex items-center justify-between gap-2">
        <h3 id={headingId} className={SETTINGS_HEADING_CLASS}>
          {t('Connection')}
        </h3>
        <Button
          size="sm"
          variant="secondary"
          isDisabled={isConnecting}
          onPress={() =>
            run(() => useRemoteServersStore.getState().reconnectServer(key, { wakesEnvironment: true }))
          }
        >
          <RefreshCw className={isConnecting ? 'animate-spin motion-reduce:animate-none' : ''} />
          {t('Reconnect')}
        </Button>
      </div>
      <dl className="grid grid-cols-[auto_minmax(0,1fr)] gap-x-4 gap-y-1 text-sm">
        <Fact name={t('Status')}>{remoteServerStatusLabel(status)}</Fact>
        <Fact name={t('Transport')}>{serverTransportLabel(server)}</Fact>
        {!isEnvironmentServer(server) && (
          <Fact name={t('Address')}>
            <code className="font-mono text-xs wrap-anywhere select-text">{serverAddress(server)}</code>
          </Fact>
        )}
        <Fact name={t('Host ID')}>
          <code className="font-mono text-xs wrap-anywhere select-text">{server.desktopId}</code>
        </Fact>
        {server.appVersion && <Fact name={t('Version')}>{server.appVersion}</Fact>}
      </dl>
      <details className="group text-sm">
        <summary className="flex cursor-pointer items-center gap-1 text-muted outline-focus">
          <ChevronRight aria-hidden className="size-3.5 transition-transform group-open:rotate-90" />
          {t('Permissions')} ({scopes.length})
        </summary>
        {scopes.length === 0 ? (
          <p className="mt-1 ml-4.5 text-muted">{t('No permissions granted.')}</p>
        ) : (
          <ul className="mt-1 ml-4.5 list-disc pl-4">
            {scopes.map((scope) => (
              <li key={scope}>{t(SCOPE_LABELS[scope])}</li>
            ))}
          </ul>
        )}
      </details>
      <FormError text={error ?? (status === 'error' || status === 'offline' ? message : undefined)} />
    </section>
  )
}

/**
 * Returns a fragment, not a wrapper element, so that the term and its description are direct
 * children of the grid and land in its two columns.
 */
function Fact({ name, children }: { name: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-muted">{name}</dt>
      <dd className="min-w-0">{children}</dd>
    </>
  )
}
