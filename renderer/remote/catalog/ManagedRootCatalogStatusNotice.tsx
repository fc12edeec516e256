/*
 * Shows the progress or failure of loading a managed root's catalog, and otherwise renders the
 * given fallback.
 */
import type { ReactNode } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { isManagedRootHost } from './managedHost.ts'
import { retryManagedRootCatalog } from './managedRoot.ts'
import { useManagedRootCatalogStatus } from './managedRootStatus.ts'

/** Replaces the message for an empty list while the list is still loading or couldn't be loaded. */
export function ManagedRootCatalogStatusNotice({ fallback }: { fallback: ReactNode }) {
  // Called before the early return, because React requires the same hooks on every render.
  const catalog = useManagedRootCatalogStatus()
  if (!isManagedRootHost() || catalog.status === 'ready') return fallback
  // Any status besides `ready` and `failed` is shown as loading. During a retry, a failure keeps
  // its message, but its button is disabled.
  return (
    <div role="status" className="flex flex-col items-center gap-2 px-4 py-6 text-center text-xs text-muted">
      <p>{catalog.status === 'failed' ? catalog.message : t('Loading projects and threads…')}</p>
      {catalog.status === 'failed' && (
        <Button size="sm" variant="secondary" isDisabled={catalog.retrying} onPress={retryManagedRootCatalog}>
          {t('Retry')}
        </Button>
      )}
    </div>
  )
}
