/*
 * Lists the built-in and the custom themes as cards, below the controls that manage the custom
 * ones. A click stores the theme's id, and the changed store value then marks the card as
 * selected, so no selection state is kept here. The cards are drawn in the appearance that is on
 * screen.
 */
import { Check } from 'lucide-react'
import { useMemo } from 'react'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { useResolvedTheme } from '../../../frame/provider/resolvedTheme.ts'
import { type DerivedThemePreset, resolveThemePreset } from '../../../theme/applyAppTheme.ts'
import type { ThemeAppearance } from '../../../theme/deriveThemePalette.ts'
import { THEME_PRESETS } from '../../../theme/themePresets.ts'
import { CustomThemeManager } from './CustomThemeManager.tsx'
import { ThemeMiniPreview } from './ThemeMiniPreview.tsx'

export function ThemePicker() {
  const { themePreset, customThemes, setThemePreset } = useSharedSettingsStore()
  const appearance = useResolvedTheme()
  // Resolved again only when the custom themes change. Choosing a theme or switching the
  // appearance reuses the list, because a resolved preset has the variables for both appearances.
  // Built-in themes come first, then the custom ones in their stored order.
  const presets = useMemo(
    () => [...THEME_PRESETS, ...customThemes].map(({ id }) => resolveThemePreset(id, customThemes)),
    [customThemes],
  )
  return (
    <div className="mt-4 space-y-3">
      <CustomThemeManager />
      <div className="grid grid-cols-2 gap-2 sm:grid-cols-3">
        {presets.map((preset) => (
          <ThemePresetCard
            key={preset.id}
            preset={preset}
            appearance={appearance}
            selected={preset.id === themePreset}
            onSelect={() => setThemePreset(preset.id)}
          />
        ))}
      </div>
    </div>
  )
}

type CardProps = {
  preset: DerivedThemePreset
  appearance: ThemeAppearance
  selected: boolean
  onSelect: () => void
}

/**
 * The border and the check mark are only visual, so aria-pressed tells assistive technology which
 * card is selected. The title gives the full name when the label is cut off.
 */
function ThemePresetCard({ preset, appearance, selected, onSelect }: CardProps) {
  return (
    <button
      type="button"
      aria-pressed={selected}
      className={`min-w-0 rounded-md border p-1.5 text-start outline-offset-2 outline-focus focus-visible:outline-2 ${selected ? 'border-accent ring-1 ring-accent' : 'border-border hover:bg-row-hover'}`}
      onClick={onSelect}
    >
      <ThemeMiniPreview vars={preset[appearance]} size="card" />
      <span className="flex items-center justify-between gap-1 px-0.5 pt-1.5 text-xs">
        <span title={preset.label} className="truncate">
          {preset.label}
        </span>
        {selected && <Check aria-hidden className="size-3.5 shrink-0 text-accent" />}
      </span>
    </button>
  )
}
