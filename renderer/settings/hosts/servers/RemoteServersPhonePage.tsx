/*
 * Lists the paired hosts on a phone and runs the sheets for adding one. A single state value says
 * which sheet is open: the choice between link and SSH, the SSH form or the pairing sheet. The
 * round button starts this path, a row can enter it at the pairing sheet with its own endpoint,
 * and the sheets share one close function.
 */
import { Link, Plus, Server, SquareTerminal } from 'lucide-react'
import { Suspense, useState } from 'react'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { SheetMenuList } from '../../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../../frame/text/t.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import { hasClientCapability } from '../../../runtime/clientRuntime.ts'
import { MobileCircleButton } from '../../../shell/phone/pageSlots.tsx'
import { SshConnectionForm } from '../environments/deferred.ts'
import { typedSshMachine } from '../environments/typedMachines.ts'
import { PhonePairingSheet } from './PhonePairingSheet.tsx'
import { RemoteServerPhoneRow } from './RemoteServerPhoneRow.tsx'
import { useConnectAllOnce } from './useConnectAllOnce.ts'

/**
 * One union in place of several flags keeps two sheets from being open together. The endpoint
 * belongs to pairing alone: it is set when a row asks to pair again, and absent when the user adds
 * a host.
 */
type Shown = { sheet: 'choice' } | { sheet: 'ssh' } | { sheet: 'pairing'; endpoint?: string }

export function RemoteServersPhonePage({
  onOpenDesktopSettings,
}: {
  /**
   * Passed on to the rows, which leave out their settings entry when it is missing.
   */
  onOpenDesktopSettings?: ((connectionKey: string) => void) | undefined
}) {
  const servers = useRemoteServersStore((state) => state.servers)
  // Evaluated on the first render alone. A typed SSH machine that is still held opens the SSH
  // sheet at once; otherwise the page starts without a sheet.
  const [shown, setShown] = useState<Shown | undefined>(() => typedSshMachine.read() && { sheet: 'ssh' })
  useConnectAllOnce()
  function close(): void {
    // Needed on each close, also after a successful connection. If the typed machine were kept,
    // the next mount of this page would find it and open the SSH sheet again.
    typedSshMachine.forget()
    setShown(undefined)
  }
  // Without the nativeSsh capability, pairing is the one way left, so the choice is skipped and
  // the pairing sheet opens directly, with no endpoint filled in.
  const add = () => setShown({ sheet: hasClientCapability('nativeSsh') ? 'choice' : 'pairing' })
  return (
    <div className="relative flex min-h-full flex-col pb-20">
      {servers.length > 0 ? (
        <>
          {servers.length > 1 && (
            <p className="px-4 py-2 text-xs text-muted">
              {t('{count, plural, one {# host} other {# hosts}}', { count: servers.length })}
            </p>
          )}
          <ul>
            {servers.map((server) => (
              <RemoteServerPhoneRow
                key={remoteServerConnectionKey(server)}
                server={server}
                onOpenDesktopSettings={onOpenDesktopSettings}
                onPairAgain={(endpoint) => setShown({ sheet: 'pairing', endpoint })}
              />
            ))}
          </ul>
        </>
      ) : (
        <EmptyState
          icon={Server}
          title={t('No hosts yet')}
          description={t('Pair a host to see its projects and threads here.')}
        />
      )}
      <MobileCircleButton
        variant="primary"
        aria-label={t('Pair a host')}
        className="fixed right-4 bottom-[max(1rem,env(safe-area-inset-bottom))] z-10"
        onPress={add}
      >
        <Plus />
      </MobileCircleButton>
      {shown?.sheet === 'choice' && (
        <MobileSheet label={t('Hosts')} onClose={close}>
          <div className="m-sheet-head">{t('Hosts')}</div>
          <SheetMenuList
            entries={[
              { id: 'pairing', label: t('Pair with link'), icon: <Link /> },
              { id: 'ssh', label: t('SSH'), icon: <SquareTerminal /> },
            ]}
            onChoose={(id) => setShown({ sheet: id === 'ssh' ? 'ssh' : 'pairing' })}
          />
        </MobileSheet>
      )}
      {shown?.sheet === 'ssh' && (
        <MobileSheet label={t('SSH')} onClose={close}>
          <div className="m-sheet-head">{t('SSH')}</div>
          <div className="overflow-y-auto px-4 pb-4">
            <Suspense>
              <SshConnectionForm onConnected={close} onCancel={close} />
            </Suspense>
          </div>
        </MobileSheet>
      )}
      {shown?.sheet === 'pairing' && <PhonePairingSheet initialEndpoint={shown.endpoint} onClose={close} />}
    </div>
  )
}
