/*
 * Edits one custom theme in a modal, as a draft that stays out of the settings store until the
 * user saves it. The draft starts from the kept one if there is any, otherwise from the theme
 * passed in. It is validated at every render, and the result enables Export and Save and feeds the
 * preview. Saving merges the draft into the latest stored theme, and the modal closes only if the
 * store accepts the result.
 */
import { useState } from 'react'
import {
  type CustomTheme,
  CustomThemeSchema,
  MAX_CUSTOM_THEMES,
  serializeCustomThemeFile,
  ThemePaletteSchema,
} from '../../../contracts/settings/customTheme.ts'
import { rebaseChange } from '../../../contracts/settings/rebaseChange.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { useResolvedTheme } from '../../../frame/provider/resolvedTheme.ts'
import { t } from '../../../frame/text/t.ts'
import { offerDownload } from '../../../frame/util/offerDownload.ts'
import { deriveThemePreset } from '../../../theme/applyAppTheme.ts'
import { ThemeContrastTable } from './ThemeContrastTable.tsx'
import { ThemeMiniPreview } from './ThemeMiniPreview.tsx'
import { ThemePaletteEditor } from './ThemePaletteEditor.tsx'
import { typedTheme } from './typedTheme.ts'

export function CustomThemeEditor({ initial, onClose }: { initial: CustomTheme; onClose: () => void }) {
  // A kept draft wins over the prop. CustomThemeManager therefore forgets the kept one before it
  // opens another theme; otherwise the old draft would appear here in its place.
  const [theme, setTheme] = useState(() => typedTheme.read()?.theme ?? initial)
  // Comparing identity is enough, because an edit builds a new object. It also means that typing a
  // letter and deleting it again still counts as an edit.
  typedTheme.useKept(undefined, theme === initial ? undefined : { initial, theme })
  // The appearance on screen is only the starting choice. A later switch of the app's appearance
  // leaves the palette being edited alone.
  const [edited, setEdited] = useState(useResolvedTheme())
  const [saveFailed, setSaveFailed] = useState(false)
  // Undefined when the theme doesn't pass the schema, so it serves as both the flag and the parsed
  // theme.
  const valid = CustomThemeSchema.safeParse(theme).data
  const other = edited === 'light' ? 'dark' : 'light'
  // Only one palette is on screen at a time, so an error in the other one has no visible field to
  // mark. It marks the palette select instead and gets a message with the name: while the light
  // palette is edited, a bad color in the dark one is reported as Dark.
  const isOtherBroken = !ThemePaletteSchema.safeParse(theme[other]).success
  const preview = valid && deriveThemePreset(valid)
  const names = { light: t('Light'), dark: t('Dark') }

  function save() {
    const { customThemes, upsertCustomTheme } = useSharedSettingsStore.getState()
    // Finds nothing for a new or imported theme, or for one deleted while the editor was open. The
    // draft is then stored whole, as there is nothing to merge it with.
    const latest = customThemes.find(({ id }) => id === initial.id)
    // Another device may have changed other colors of the theme while the user was editing it, so merge the
    // changes.
    const merged = latest ? (rebaseChange(valid, initial, latest) as CustomTheme) : valid
    // When the store refuses the theme, the modal stays open with the draft intact, so the user
    // can still export it.
    if (valid && merged && upsertCustomTheme(merged)) onClose()
    else setSaveFailed(true)
  }
  const footer = (
    <>
      <Button variant="ghost" onPress={onClose}>
        {t('Cancel')}
      </Button>
      <Button
        variant="secondary"
        isDisabled={!valid}
        onPress={() =>
          offerDownload(serializeCustomThemeFile(theme), 'quorvane-theme.json', 'application/json')
        }
      >
        {t('Export')}
      </Button>
      <Button isDisabled={!valid} onPress={save}>
        {t('Save')}
      </Button>
    </>
  )
  return (
    <Modal
      isOpen
      isEdited={theme !== initial}
      onOpenChange={onClose}
      title={t('Custom theme')}
      className="max-w-160"
      footer={footer}
    >
      <div className="flex flex-col gap-4 text-foreground">
        <TextField
          label={t('Name')}
          isRequired
          maxLength={80}
          isInvalid={!theme.label.trim()}
          value={theme.label}
          onChange={(label) => setTheme({ ...theme, label })}
        />
        <div className="flex items-end justify-between gap-3">
          <Select
            label={t('Palette')}
            className="w-40"
            isInvalid={isOtherBroken}
            options={APPEARANCES.map((id) => ({ id, label: names[id] }))}
            value={edited}
            onChange={(id) => setEdited(id === 'light' ? id : 'dark')}
          />
          <div className={`flex gap-3 text-xs text-muted ${preview ? '' : 'invisible'}`}>
            {APPEARANCES.map((id) => (
              <div key={id}>
                {names[id]}
                <ThemeMiniPreview vars={preview?.[id]} />
              </div>
            ))}
          </div>
        </div>
        <p className="text-xs text-muted">
          {t('A theme has a light and a dark palette. Empty colours are derived from the others.')}
        </p>
        <ThemePaletteEditor
          key={edited}
          palette={theme[edited]}
          onChange={(palette) => setTheme({ ...theme, [edited]: palette })}
        />
        <ThemeContrastTable theme={theme} />
        {!valid && (
          <FormError
            text={
              isOtherBroken
                ? t('The palette “{invalidPaletteName}” contains an invalid colour.', {
                    invalidPaletteName: names[other],
                  })
                : t('Fix the marked fields.')
            }
          />
        )}
        {saveFailed && (
          <FormError
            text={t("The theme couldn't be saved. You can have up to {count} themes: delete one first.", {
              count: MAX_CUSTOM_THEMES,
            })}
          />
        )}
      </div>
    </Modal>
  )
}

/**
 * Sits below the component that uses it, which works because it is read only during rendering,
 * after the module has been evaluated.
 */
const APPEARANCES = ['light', 'dark'] as const
