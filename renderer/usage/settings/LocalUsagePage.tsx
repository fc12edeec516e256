/*
 * Shows the usage settings of this window's own host and loads its usage when the page opens. The
 * shared settings store decides which providers are listed as turned on and which as turned off,
 * so a switch only has to change `disabledProviders` and the provider moves to the other list on
 * the next render. Writes go through `changeUsageSetting`, while usage itself is loaded by the
 * functions from `localUsage.ts`.
 */
import { ChevronDown, RefreshCw } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { AgentProviderIcon } from '../../agents/icon/AgentProviderIcon.tsx'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { withMembership } from '../../contracts/settings/collections.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { SwitchLabel } from '../../frame/controls/SwitchLabel.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { rowProps } from '../../settings/search/defineRows.ts'
import { PAGE_ROWS } from '../../settings/search/rows/pages.ts'
import { USAGE_ROWS as ROWS } from '../../settings/search/rows/usage.ts'
import { SettingsBadge, SettingsGroup, SettingsPage } from '../../frame/controls/SettingsForm.tsx'
import { WholeNumberRow } from '../../settings/widgets/WholeNumberRow.tsx'
import { ContentSurface } from '../../shell/frame/ContentSurface.tsx'
import { readOwnUsage, refreshProviderUsageSnapshot } from '../reads/localUsage.ts'
import { readUsageLogins } from '../signIn/useUsageProviderLogin.ts'
import { orderUsageProviders, usageProviderEntries } from '../usageProviders.ts'
import { changeUsageSetting, UsageDisplaySettings } from './UsageDisplaySettings.tsx'
import { UsageProviderSettingsRow } from './UsageProviderSettingsRow.tsx'

/** The usage settings of this window's own host. */
export function LocalUsagePage({ selector }: { selector?: ReactNode }) {
  // The usage settings and the agent profiles are selected separately, so a change to some other
  // setting doesn't render the page again.
  const usage = useSharedSettingsStore((state) => state.usage)
  const profiles = useSharedSettingsStore((state) => state.agentInstances)
  // The order chosen by the user applies to the enabled providers only. The disabled ones keep the
  // order of `usageProviderEntries`.
  const enabled = orderUsageProviders(usage.providerOrder, usage.disabledProviders, profiles)
  // Starts from the known entries and not from the stored ids, so an id in `disabledProviders`
  // that has no entry isn't listed.
  const disabled = usageProviderEntries(profiles).filter(({ id }) => usage.disabledProviders.includes(id))
  useFirstRead()
  return (
    <SettingsPage {...rowProps(PAGE_ROWS.usage)} actions={<RefreshAllButton />}>
      {selector}
      <UsageDisplaySettings />
      <SettingsGroup title={t('Automatic refresh')}>
        <WholeNumberRow
          row={ROWS.autoRefreshMinutes}
          max={120}
          value={usage.autoRefresh ? usage.refreshIntervalMinutes : 0}
          onChange={setAutoRefreshMinutes}
        />
      </SettingsGroup>
      <SettingsGroup
        title={<CountedTitle title={t('Providers')} count={enabled.length} />}
        description={t(
          'Usage is counted from the first message to an agent here. Claude and Codex also report the limits of your plan.',
        )}
      >
        <div className="space-y-2">
          {enabled.map(({ id, label }) => (
            <UsageProviderSettingsRow key={id} id={id} label={label} />
          ))}
          {enabled.length === 0 && (
            <ContentSurface className="px-3 py-4 text-center text-sm text-muted">
              {t('No providers are turned on.')}
            </ContentSurface>
          )}
          {disabled.length > 0 && (
            <DisabledProviders providers={disabled} startsOpen={enabled.length === 0} />
          )}
        </div>
      </SettingsGroup>
    </SettingsPage>
  )
}

/**
 * The smallest interval is 2, although the field also accepts 0 as "off" and can deliver 1.
 */
const intervalBounds = { min: 2, max: 120 }

/**
 * One field controls two settings: 0 turns the automatic refresh off, and a larger number turns it
 * on and sets the interval. For example, 1 is stored as 2 minutes.
 */
function setAutoRefreshMinutes(minutes: number): void {
  // Skipped for 0, so the last interval is kept. With an interval of 30, entering 0 only sets
  // `autoRefresh` to false, and the stored 30 stays as it was.
  if (minutes > 0) changeUsageSetting('refreshIntervalMinutes', clamp(minutes, intervalBounds))
  changeUsageSetting('autoRefresh', minutes > 0)
}

function CountedTitle({ title, count }: { title: string; count: number }) {
  return (
    <span className="flex items-center gap-1.5">
      {title}
      <SettingsBadge>{count}</SettingsBadge>
    </span>
  )
}

/** Loads the usage, because no other view may have done so yet. */
function useFirstRead(): void {
  // The empty dependency list makes this run on mount and not after each change of a setting.
  useEffect(() => {
    // Belongs to this run of the effect. If React mounts the page again, the new run has its own
    // flag and the old reads stay unwanted.
    let isGone = false
    const isWanted = () => !isGone
    // Ignore a failure, because rows without usage show "No usage data yet".
    ignoreFailure(readOwnUsage({ isWanted }))
    // Started without waiting for the usage, so a slow or failed read of one doesn't hold up the
    // other.
    ignoreFailure(readUsageLogins(isWanted))
    return () => {
      // Both reads were given `isWanted`, so from now on they are told that nobody needs their
      // result.
      isGone = true
    }
  }, [])
}

/**
 * Unlike the first read, this one is asked for by the user, so it forces a new read and reports a
 * failure as a toast.
 */
function RefreshAllButton() {
  // Local to the button, so it spins only for a refresh that was started here, not for the refresh
  // of a single row.
  const [isRunning, setRunning] = useState(false)
  async function refreshAll() {
    setRunning(true)
    try {
      await readOwnUsage({ force: true })
    } catch (error) {
      showFailure(error, { title: t("Usage couldn't be refreshed.") })
    } finally {
      // Also runs after a failure. Otherwise the button would stay disabled until the page is
      // opened again.
      setRunning(false)
    }
  }
  return (
    <IconButton label={t('Refresh')} isDisabled={isRunning} onPress={() => void refreshAll()}>
      <RefreshCw className={isRunning ? 'animate-spin' : ''} />
    </IconButton>
  )
}

/**
 * With 8 providers there is no search field, with 9 there is one.
 */
const LONGEST_LIST_WITHOUT_SEARCH = 8

type DisabledProps = { providers: readonly { id: string; label: string }[]; startsOpen: boolean }

/**
 * A foldable list of the providers that are turned off. The fold state and the search text are
 * local, so they are lost when the last provider is turned on and the list disappears.
 */
function DisabledProviders({ providers, startsOpen }: DisabledProps) {
  // `startsOpen` sets only the first value. If the last enabled provider is turned off later, a
  // closed list stays closed.
  const [isOpen, setOpen] = useState(startsOpen)
  const [text, setText] = useState('')
  const isSearchable = providers.length > LONGEST_LIST_WITHOUT_SEARCH
  // Ignores the typed text while the field is hidden. If turning on a provider shortens the list
  // from 9 to 8, old text could otherwise hide rows with no field left to clear it.
  const query = isSearchable ? text.trim().toLowerCase() : ''
  // Either the id or the label may match, regardless of case. An empty query is contained in every
  // string, so it keeps all providers.
  const found = providers.filter((provider) =>
    [provider.id, provider.label].some((name) => name.toLowerCase().includes(query)),
  )
  return (
    <ContentSurface>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex min-h-toolbar w-full items-center gap-2 rounded-md px-3 py-2 text-left ring-focus outline-none focus-visible:ring-2"
        onClick={() => setOpen(!isOpen)}
      >
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-1.5 text-sm font-medium">
            {t('Turned off')}
            <SettingsBadge>{providers.length}</SettingsBadge>
          </span>
          <span className="block text-xs text-muted">{t("Their usage isn't read.")}</span>
        </span>
        <ChevronDown
          aria-hidden
          className={`size-4 text-muted transition-transform ${isOpen ? '' : '-rotate-90'}`}
        />
      </button>
      {isOpen && (
        <div className="border-t border-separator px-3 py-2">
          {isSearchable && (
            <SearchField
              label={t('Search providers')}
              placeholder={t('Search providers')}
              value={text}
              onChange={setText}
            />
          )}
          {found.map((provider) => (
            <DisabledProvider key={provider.id} {...provider} />
          ))}
          {found.length === 0 && (
            <p className="py-4 text-center text-sm text-muted">{t('No matching providers.')}</p>
          )}
        </div>
      )}
    </ContentSurface>
  )
}

/**
 * The switch is fixed to off, because turning it on removes the provider from this list.
 */
function DisabledProvider({ id, label }: { id: string; label: string }) {
  function turnOn() {
    // Reads the store at the time of the click, so that changes made since the last render aren't
    // overwritten.
    const { disabledProviders } = useSharedSettingsStore.getState().usage
    changeUsageSetting('disabledProviders', withMembership(disabledProviders, id, false))
    // Comes after the change of the setting, so the provider already counts as enabled when its
    // usage is requested. Without this, the new row could show old usage or none until the next
    // read.
    void refreshProviderUsageSnapshot(id)
  }
  return (
    <div className="flex min-h-toolbar items-center gap-2 text-sm">
      <AgentProviderIcon kind={id} fallbackLabel={label} />
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <SwitchLabel
        aria-label={t('Read the usage of {label}', { label })}
        isSelected={false}
        onChange={turnOn}
      />
    </div>
  )
}
