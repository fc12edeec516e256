/*
 * Shows a modal while the browser tabs store holds a sign-in confirmation, and renders nothing
 * otherwise. The three buttons and the dismissal of the modal all end in one function, which
 * clears the confirmation in the store and then sends the chosen action to the host with the
 * request's id.
 */
import { useBrowserTabsStore } from '../../browser/tabs/useBrowserTabsStore.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { UsageLoginConfirmation } from '../../contracts/records/usage/usageSnapshot.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'

/** Asks which account to use, if the user is already signed in to one. */
export function UsageLoginConfirmationDialog() {
  const confirmation = useBrowserTabsStore((state) => state.usageLoginConfirmation)
  if (!confirmation) return null
  const { requestId, providerLabel } = confirmation
  function resolve(action: UsageLoginConfirmation['action']) {
    // Runs before the call to the host, so the dialog doesn't have to wait for a reply.
    useBrowserTabsStore.getState().clearUsageLoginConfirmation(requestId)
    // Ignore a failure, because the host cancels the sign-in by itself after a while.
    ignoreFailure(callHost('resolveUsageLoginConfirmation', { requestId, action }))
  }
  const footer = (
    <>
      <Button variant="ghost" onPress={() => resolve('cancel')}>
        {t('Cancel')}
      </Button>
      <Button variant="secondary" onPress={() => resolve('change')}>
        {t('Use another account')}
      </Button>
      <Button onPress={() => resolve('use')}>{t('Use this account')}</Button>
    </>
  )
  // The early return above removes the modal, so a change of its open state can only mean
  // dismissal, which counts as cancelling.
  return (
    <Modal
      isOpen
      onOpenChange={() => resolve('cancel')}
      title={t('Use the signed-in account?')}
      footer={footer}
    >
      <p>{t('You are already signed in to {providerLabel}.', { providerLabel })}</p>
      <p className="text-sm text-muted">{t('Its usage is read with the account that you choose.')}</p>
    </Modal>
  )
}
