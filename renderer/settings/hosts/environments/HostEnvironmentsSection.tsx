/*
 * Follows the status of this desktop's managed authority and picks the view for it. A failure
 * shows its message with a retry button, and a ready authority that supports SSH environments gets
 * the full list. In other states nothing is rendered.
 */
import { RefreshCw } from 'lucide-react'
import { useSyncExternalStore } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import {
  getManagedAuthorityStatus,
  subscribeManagedAuthorityStatus,
} from '../../../runtime/managed/authority.ts'
import { retryManagedAuthority } from '../../../runtime/managed/discovery.ts'
import { SETTINGS_HEADING_CLASS } from '../../../frame/controls/SettingsForm.tsx'
import { ManagedEnvironmentsSection } from './ManagedEnvironmentsSection.tsx'

/** Lists the machines that this desktop's own host connects to over SSH. */
export function HostEnvironmentsSection() {
  const status = useSyncExternalStore(subscribeManagedAuthorityStatus, getManagedAuthorityStatus)
  if (status.status === 'failed') {
    return (
      <section aria-busy={status.retrying} className="flex flex-col items-start gap-2">
        <h3 className={SETTINGS_HEADING_CLASS}>{t('Environments')}</h3>
        <FormError text={status.message} />
        <Button
          size="sm"
          variant="secondary"
          isDisabled={status.retrying}
          isPending={status.retrying}
          onPress={retryManagedAuthority}
        >
          <RefreshCw />
          {t('Retry')}
        </Button>
      </section>
    )
  }
  if (status.status !== 'ready' || !status.authority.sshEnvironments) return null
  const { ref, scopes, generation } = status.authority
  // With the generation as key, a new one remounts the section, so open dialogs, errors and
  // running state of the earlier authority don't carry over.
  return <ManagedEnvironmentsSection key={generation} parent={ref} parentScopes={scopes} />
}
