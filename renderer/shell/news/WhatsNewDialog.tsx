/*
 * Shows the release notes in a dialog whose state is kept in `useWhatsNewStore`. The outer
 * component prepares the store when it mounts, and renders the inner one only while `whatsNewOpen`
 * is set. Both buttons and the modal's own closing call `dismissWhatsNew`, which also marks the
 * installed release as seen.
 */
import { useEffect } from 'react'
import { productNameForChannel } from '../../boot/productName.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { t } from '../../frame/text/t.ts'
import { readBridge } from '../../runtime/bridge.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { ReleaseNotesList } from './ReleaseNotesList.tsx'
import { getAppVersion, useUnseenReleases, useWhatsNewStore } from './useWhatsNewStore.ts'

export function WhatsNewDialog() {
  const isOpen = useWhatsNewStore((state) => state.whatsNewOpen)
  // This runs even if the dialog never opens, so that the store can tell whether there is news.
  useEffect(() => {
    const { bootstrapSeenState, loadChangelog } = useWhatsNewStore.getState()
    bootstrapSeenState()
    void loadChangelog()
  }, [])
  return isOpen ? <OpenDialog /> : null
}

function OpenDialog() {
  // The list is sorted newest first. This release is the fallback when nothing is unseen, and is
  // undefined while the list is empty.
  const newest = useWhatsNewStore((state) => state.releases[0])
  const dismiss = useWhatsNewStore((state) => state.dismissWhatsNew)
  const unseen = useUnseenReleases()
  function showAll() {
    dismiss()
    usePanelStore.getState().openSettingsSection('changelog')
  }
  const footer = (
    <>
      <Button variant="ghost" onPress={showAll}>
        {t('All releases')}
      </Button>
      <Button onPress={dismiss}>{t('Got it')}</Button>
    </>
  )
  return (
    <Modal isOpen onOpenChange={dismiss} size="lg" title={t("What's new")} footer={footer}>
      {unseen.length > 0 && (
        <p className="mb-3 text-sm text-muted">
          {t('{productName} {appVersion}', {
            productName: productNameForChannel(readBridge()?.channel),
            appVersion: getAppVersion(),
          })}
        </p>
      )}
      <div className="max-h-[60vh] overflow-y-auto">
        {newest ? (
          <ReleaseNotesList releases={unseen.length > 0 ? unseen : [newest]} />
        ) : (
          <p className="text-sm text-muted">{t('There are no release notes yet.')}</p>
        )}
      </div>
    </Modal>
  )
}
