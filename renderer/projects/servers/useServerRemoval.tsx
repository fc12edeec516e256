/*
 * Removes a paired host and, where other environments depend on it, asks first. The caller
 * connects `remove` to a control and renders `question`, which takes the form of a sheet on phones
 * and a dialog elsewhere. Failures of either way of removing appear as a toast.
 */
import { type ReactNode, useState } from 'react'
import { ConfirmDialog } from '../../frame/controls/ConfirmDialog.tsx'
import { SheetMenuList } from '../../frame/controls/menu/SheetMenuList.tsx'
import { MobileSheet } from '../../frame/controls/sheet/MobileSheet.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import { useRemoteServersStore } from '../../remote/servers/store.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'

/**
 * Removing a host asks nothing, since it can be paired again; only where environments are reached through it and go
 * along. The question has to be shown by the caller.
 */
export function useServerRemoval(server: RemoteServer, isPhone: boolean) {
  const [isAsking, setAsking] = useState(false)
  const key = remoteServerConnectionKey(server)
  // Taken from the store without subscribing, as only its functions are needed here.
  const { removeServer, listEnvironmentDependents } = useRemoteServersStore.getState()
  function remove(): void {
    // Dependents are looked up at the moment of the press, so the decision doesn't rest on an
    // earlier render.
    if (listEnvironmentDependents(key).length > 0) setAsking(true)
    else removeServer(key).catch(showFailure)
  }
  function removeAll(): void {
    // The question closes before the removal has finished, so it can't be confirmed twice.
    setAsking(false)
    removeServer(key, { cascadeEnvironments: true }).catch(showFailure)
  }
  const ask = isPhone ? askInSheet : askInDialog
  // `question` is false while nothing is asked, which React renders as nothing, so callers can
  // place it in their markup unconditionally.
  return { remove, question: isAsking && ask({ onConfirm: removeAll, onClose: () => setAsking(false) }) }
}

type Answers = { onConfirm: () => void; onClose: () => void }

const askInDialog = (answers: Answers): ReactNode => (
  <ConfirmDialog
    isOpen
    title={t('Remove this host?')}
    body={t(
      'Its projects and threads disappear from this client. They stay on the host, and you can pair again.',
    )}
    confirmLabel={t('Remove')}
    {...answers}
  />
)

/**
 * Dismissing the sheet has the same effect as choosing to cancel: `onClose` runs and the host
 * stays.
 */
const askInSheet = ({ onConfirm, onClose }: Answers): ReactNode => (
  <MobileSheet label={t('Remove this host?')} closeLabel={t('Cancel')} onClose={onClose}>
    <div className="m-sheet-head">{t('Remove this host?')}</div>
    <SheetMenuList
      entries={[
        { id: 'remove', label: t('Remove'), variant: 'danger' },
        { id: 'cancel', label: t('Cancel') },
      ]}
      onChoose={(id) => (id === 'remove' ? onConfirm() : onClose())}
    />
  </MobileSheet>
)
