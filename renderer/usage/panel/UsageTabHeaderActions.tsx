/*
 * Supplies the buttons in the header of the usage tab, which act on the machine selected in the
 * panel's scope. The listed ids serve both to test whether all rows are collapsed and to change
 * them, so providers that aren't listed keep their state.
 */
import { ChevronsDownUp, ChevronsUpDown, RefreshCw, Settings2 } from 'lucide-react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useUsagePanelScope } from '../reads/useUsagePanelScope.ts'
import { openUsageSettings } from '../useUsagePanelStore.ts'
import { areAllCollapsed, setProvidersCollapsed } from './collapsedProviders.ts'
import { UsageInfoButton } from './UsageInfoButton.tsx'
import { useRefreshAllUsage } from './useRefreshAllUsage.ts'
import { useUsageRows } from './useUsageRows.ts'

export function UsageTabHeaderActions() {
  const scope = useUsagePanelScope()
  const ids = useUsageRows(scope).map(({ id }) => id)
  // Derived from the settings, so collapsing the last open row by hand also turns the button into
  // "Expand all". An empty list would count as collapsed, but the button is hidden then.
  const isCollapsed = useSharedSettingsStore(({ usage }) => areAllCollapsed(usage, ids))
  // The two flags differ when the host doesn't grant the needed scopes: the button is disabled,
  // but its icon doesn't spin.
  const { isRunning, isDisabled, refresh } = useRefreshAllUsage(scope)
  return (
    <>
      {scope.remote && <UsageInfoButton className="button--sm" />}
      {ids.length > 0 && (
        <IconButton
          size="sm"
          label={isCollapsed ? t('Expand all') : t('Collapse all')}
          onPress={() => setProvidersCollapsed(ids, !isCollapsed)}
        >
          {isCollapsed ? <ChevronsUpDown /> : <ChevronsDownUp />}
        </IconButton>
      )}
      <IconButton size="sm" label={t('Usage settings')} onPress={openUsageSettings}>
        <Settings2 />
      </IconButton>
      <IconButton size="sm" label={t('Refresh')} isDisabled={isDisabled} onPress={refresh}>
        <RefreshCw className={isRunning ? 'animate-spin' : ''} />
      </IconButton>
    </>
  )
}
