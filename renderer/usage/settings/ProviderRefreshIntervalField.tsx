/*
 * Edits the refresh interval of one provider. Typed text stays in local state and reaches the
 * settings only when the field loses focus, so half-typed numbers are never stored.
 */
import { useState } from 'react'
import { findUsageProvider } from '../../contracts/records/usage/usage.ts'
import { withoutKey } from '../../contracts/settings/collections.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { msg, t } from '../../frame/text/t.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { changeUsageSetting } from './UsageDisplaySettings.tsx'

/**
 * Applied on commit and not while typing, because otherwise the 1 of "15" would turn into 2 at
 * once.
 */
const bounds = { min: 2, max: 120 }

/**
 * The refresh interval of one provider in minutes. If empty, the general interval applies, or the provider's
 * minimum if that is longer.
 */
export function ProviderRefreshIntervalField({ id, label }: { id: string; label: string }) {
  const { autoRefresh, refreshIntervalMinutes, providerRefreshIntervals } = useSharedSettingsStore(
    (state) => state.usage,
  )
  // Undefined means that nothing is being edited and the stored value is shown. An empty string
  // means that the user cleared the field.
  const [typed, setTyped] = useState<string>()
  // Used for the placeholder only. With a general interval of 5 and a minimum of 15 it shows 15,
  // and without a minimum the 0 has no effect.
  const least = findUsageProvider(id)?.refreshPolicy?.defaultIntervalMinutes ?? 0

  function commit() {
    setTyped(undefined)
    // Leaving the field without typing must not write the setting.
    if (typed === undefined) return
    const others = withoutKey(providerRefreshIntervals, id)
    // Empty text spreads to nothing, so the provider loses its own interval. "0" isn't empty and
    // becomes 2, and "500" becomes 120.
    const own = typed && { [id]: clamp(Number(typed), bounds) }
    changeUsageSetting('providerRefreshIntervals', { ...others, ...own })
  }
  return (
    <label
      title={t('Minutes between refreshes of this provider')}
      className="flex items-center gap-1 text-xs text-muted"
    >
      <input
        type="text"
        inputMode="numeric"
        aria-label={t('Minutes between refreshes of {label}', { label })}
        placeholder={autoRefresh ? String(Math.max(refreshIntervalMinutes, least)) : '—'}
        value={typed ?? providerRefreshIntervals[id] ?? ''}
        className="h-6 w-8 rounded-sm bg-field px-1 text-right text-foreground tabular-nums ring-focus outline-none focus:ring-1"
        onChange={(event) => setTyped(event.target.value.replace(/\D/g, ''))}
        onBlur={commit}
        onKeyDown={(event) => {
          // Saves through `onBlur`, so Enter doesn't need a second way to commit.
          if (event.key === 'Enter') event.currentTarget.blur()
          if (event.key !== 'Escape' || typed === undefined) return
          // Keep Escape from also closing the settings.
          event.preventDefault()
          event.stopPropagation()
          // Discards the text, so the next blur finds nothing to save.
          setTyped(undefined)
        }}
      />
      {t(msg('min', 'stands after a field with the number'))}
    </label>
  )
}
