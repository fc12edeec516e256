/*
 * Builds the appearance page from rows that read the shared settings store and write changes back
 * to it at once. The theme row unfolds a picker in place. The last row sets the sidebar's opacity,
 * stored separately for the light and the dark appearance. It previews on the document root while
 * the slider moves and reaches the store only when the drag ends or the user resets it.
 */
import { ChevronDown, RotateCcw } from 'lucide-react'
import { useState } from 'react'
import { Slider, SliderOutput, SliderThumb, SliderTrack } from 'react-aria-components/Slider'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { useResolvedTheme } from '../../../frame/provider/resolvedTheme.ts'
import { applySidebarGlassTint, defaultSidebarGlassTint } from '../../../frame/provider/sidebarGlass.ts'
import { t } from '../../../frame/text/t.ts'
import { isMacPlatform } from '../../../runtime/bridge.ts'
import { useNativeMaterialFlag } from '../../../shell/frame/glass.ts'
import { resolveThemePreset } from '../../../theme/applyAppTheme.ts'
import type { ThemeAppearance } from '../../../theme/deriveThemePalette.ts'
import { rowProps } from '../../search/defineRows.ts'
import { APPEARANCE_ROWS as ROWS } from '../../search/rows/appearance.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { anchorProps, SettingsPage, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { SelectRow, SwitchRow } from '../../widgets/settingRows.tsx'
import { FONT_SIZE_OPTIONS } from '../fontSizeOptions.ts'
import { ThemeMiniPreview } from './ThemeMiniPreview.tsx'
import { ThemePicker } from './ThemePicker.tsx'
import { typedTheme } from './typedTheme.ts'

/**
 * The frosting row is rendered only while the native material flag is set. Its key is the resolved
 * appearance, so a switch between light and dark remounts it and discards a half-finished drag,
 * which would otherwise show up as the tint of the other appearance. The font size passes through
 * the select as text: a stored 14 goes in as '14', and Number turns the chosen id back before it
 * is stored.
 */
export function AppearanceSettings() {
  const settings = useSharedSettingsStore()
  const hasNativeMaterial = useNativeMaterialFlag()
  const appearance = useResolvedTheme()
  return (
    <SettingsPage title={settingsSectionLabel('appearance')}>
      <SelectRow
        row={ROWS.mode}
        options={[
          { id: 'system', label: t('System') },
          { id: 'light', label: t('Light') },
          { id: 'dark', label: t('Dark') },
        ]}
        value={settings.themeMode}
        onChange={settings.setThemeMode}
      />
      <ThemeRow />
      <SelectRow
        row={ROWS.guiChatFontSize}
        options={FONT_SIZE_OPTIONS}
        value={String(settings.guiChatFontSize)}
        onChange={(size) => settings.setGuiChatFontSize(Number(size))}
      />
      <SwitchRow
        row={ROWS.translucentSidebar}
        description={
          isMacPlatform()
            ? undefined
            : t("Use the system's translucent material for the sidebar, where available.")
        }
        value={settings.sidebarTranslucency}
        onChange={settings.setSidebarTranslucency}
      />
      {hasNativeMaterial && <FrostingRow key={appearance} appearance={appearance} />}
    </SettingsPage>
  )
}

function ThemeRow() {
  // Starts unfolded when a typed theme was kept. The editor is rendered inside the picker, so a
  // folded row would leave the restored draft out of sight. The check runs on the first render
  // only; after that the button decides.
  const [isOpen, setIsOpen] = useState(() => typedTheme.read() !== undefined)
  const { themePreset, customThemes } = useSharedSettingsStore()
  const appearance = useResolvedTheme()
  // The stored id may name one of the user's own themes, so they are passed along. The result has
  // variables for both appearances, and the preview takes the set that is on screen.
  const current = resolveThemePreset(themePreset, customThemes)
  const { anchorId, title, description } = rowProps(ROWS.theme)
  return (
    <div {...anchorProps(anchorId)}>
      <button
        type="button"
        aria-expanded={isOpen}
        className="flex w-full items-center gap-3 rounded-sm text-start outline-offset-4 outline-focus focus-visible:outline-2"
        onClick={() => setIsOpen(!isOpen)}
      >
        <span className="flex min-w-0 flex-1 flex-col">
          <span className="text-sm font-medium">{title}</span>
          <span className="text-xs text-muted">{description}</span>
        </span>
        <span title={current.label} className="max-w-1/4 truncate">
          {current.label}
        </span>
        <ThemeMiniPreview vars={current[appearance]} />
        <ChevronDown
          aria-hidden
          className={`me-2 size-3.5 shrink-0 text-muted transition-transform ${isOpen ? 'rotate-180' : ''}`}
        />
      </button>
      {isOpen && <ThemePicker />}
    </div>
  )
}

/** Applies the sidebar's opacity while the user drags the slider, and stores it at the end. */
function FrostingRow({ appearance }: { appearance: ThemeAppearance }) {
  // Null means that the user has set no tint for this appearance. The slider then shows the
  // default, and the reset button turns invisible but keeps its space, so the slider doesn't
  // change width.
  const stored = useSharedSettingsStore((settings) => settings.sidebarGlassTint[appearance])
  // Set only during a drag, when it wins over the stored value: with 60 stored and the thumb at
  // 75, the slider shows 75 while the store still holds 60. The fallback uses ??, so a dragged or
  // stored 0 counts as a value.
  const [dragged, setDragged] = useState<number>()
  // Goes to the document root directly, so the sidebar follows the thumb without a store update at
  // each step.
  function show(tint: number | null) {
    applySidebarGlassTint(document.documentElement, tint, true)
  }
  // Ends both a drag and a reset. The tint is applied again here because a reset comes without an
  // onChange before it. The dragged value must be cleared, or it would go on hiding the stored
  // one.
  function store(tint: number | null) {
    show(tint)
    setDragged(undefined)
    useSharedSettingsStore.getState().setSidebarGlassTint(appearance, tint)
  }
  return (
    <SettingsRow
      {...rowProps(ROWS.sidebarFrosting)}
      description={t(
        '{appearance, select, light {How opaque it is in the light appearance.} other {How opaque it is in the dark appearance.}}',
        { appearance },
      )}
    >
      <div className="flex w-55 items-center gap-1">
        <Slider
          aria-label={t(ROWS.sidebarFrosting.title)}
          className="flex flex-1 items-center gap-3"
          step={5}
          value={dragged ?? stored ?? defaultSidebarGlassTint(appearance)}
          onChange={(tint) => {
            // The slider is controlled through its value, so the thumb would not follow the
            // pointer without this state.
            setDragged(tint)
            show(tint)
          }}
          onChangeEnd={store}
        >
          <SliderTrack className="h-1 flex-1 rounded-full bg-default">
            <SliderThumb className="top-1/2 size-3.5 rounded-full bg-accent ring-focus data-focus-visible:ring-2" />
          </SliderTrack>
          <SliderOutput className="w-9 text-end text-xs text-muted tabular-nums">
            {({ state }) => `${state.getThumbValue(0)}%`}
          </SliderOutput>
        </Slider>
        <IconButton
          size="sm"
          label={t('Reset')}
          className={stored === null ? 'invisible' : ''}
          onPress={() => store(null)}
        >
          <RotateCcw />
        </IconButton>
      </div>
    </SettingsRow>
  )
}
