/*
 * Opens a dialog after mounting if asking for notifications makes sense and the certificate check
 * agrees. Allow goes through `enableBrowserNotifications`, which asks the browser and then turns
 * the setting on. Cancel, dismissing the dialog and a successful Allow all end in `close`, which
 * stores the flag that keeps `isWorthAsking` false on later mounts.
 */
import { Bell } from 'lucide-react'
import { useEffect, useState } from 'react'
import { isCertificateTrusted } from '../../boot/offline/registerServiceWorker.ts'
import { readStoredFlag, writeStoredFlag } from '../../contracts/settings/storedValues.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { FormError } from '../../frame/controls/FormError.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { t } from '../../frame/text/t.ts'
import { useAsyncOperation } from '../../frame/util/useAsyncOperation.ts'
import { isWorkspaceCovered } from '../overlays/useOverlayStack.ts'
import { enableBrowserNotifications } from './notificationPermission.ts'
import { isWebPushSupported } from './webPush.ts'

const ASKED_KEY = 'quorvane.browser.notifications-asked'

/**
 * Asks once whether the user wants notifications. A click is needed, because browsers don't ask for
 * permission without one.
 */
export function NotificationPermissionPrompt() {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    // Checked again after the certificate check, because settings or open overlays may have
    // changed meanwhile. The effect runs on mount only, so if the answer is no now, this mount
    // doesn't ask later.
    if (isWorthAsking())
      void isCertificateTrusted().then((isTrusted) => setOpen(isTrusted && isWorthAsking()))
  }, [])
  const { busy, error, run } = useAsyncOperation()
  function close() {
    // Written on cancelling too, so a user who declines isn't asked again.
    writeStoredFlag(ASKED_KEY, true)
    setOpen(false)
  }
  const enable = () =>
    run(async () => {
      // If this rejects, `close` isn't reached: the dialog stays open and the flag isn't written
      // until the user dismisses it.
      await enableBrowserNotifications()
      close()
    })
  return (
    <Modal
      isOpen={isOpen}
      onOpenChange={close}
      size="sm"
      title={t('Get notified')}
      footer={
        <>
          <Button variant="tertiary" onPress={close}>
            {t('Cancel')}
          </Button>
          <Button isPending={busy} onPress={enable}>
            {t('Allow')}
          </Button>
        </>
      }
    >
      <div className="flex items-center gap-3">
        <Bell aria-hidden className="size-5 shrink-0 text-muted" />
        <p>{t('Quorvane can tell you when an agent has finished or needs you.')}</p>
      </div>
      <FormError text={error} />
    </Modal>
  )
}

/**
 * False while the welcome screens of a first start are open, because they already ask the user other
 * questions.
 */
const isWorthAsking = () =>
  useSharedSettingsStore.getState().notificationsEnabled &&
  !readStoredFlag(ASKED_KEY, false) &&
  !isWorkspaceCovered() &&
  isWebPushSupported() &&
  Notification.permission === 'default'
