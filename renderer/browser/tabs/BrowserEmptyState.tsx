/*
 * Fills the browser's area with a message and a button for a new tab, which shows as pending while
 * a tab is being created.
 */
import { Globe } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { usePendingActionsStore } from '../../remote/keyedActions.ts'
import { CREATE_TAB } from '../commands.ts'
import { browserActionOwnerKey, useBrowserTabsStore } from './useBrowserTabsStore.ts'

export function BrowserEmptyState({ onCreateTab }: { onCreateTab: () => void }) {
  // The key includes the owner revision, so a creation that is pending under another revision
  // doesn't mark this button.
  const key = browserActionOwnerKey(
    CREATE_TAB,
    useBrowserTabsStore((state) => state.ownerRevision),
  )
  const isCreating = usePendingActionsStore(({ pending }) => key in pending)
  return (
    <EmptyState icon={Globe} title={t('No tab is open.')} className="absolute inset-0 bg-content">
      <Button size="sm" isPending={isCreating} onPress={onCreateTab}>
        {t('New tab')}
      </Button>
    </EmptyState>
  )
}
