/*
 * Offers the actions on the user's own themes: create, import, edit and delete. The first three
 * end in the same function, which opens the editor on a theme. A new or imported theme is not
 * added to the store here, so it exists only in the editor until the user saves it there. Deleting
 * waits for a confirmation and then changes the store directly.
 */
import { Plus } from 'lucide-react'
import { useRef, useState } from 'react'
import {
  type CustomTheme,
  MAX_THEME_FILE_LENGTH,
  parseCustomThemeFile,
  type ThemeFile,
} from '../../../contracts/settings/customTheme.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { resolveThemePreset } from '../../../theme/applyAppTheme.ts'
import { THEME_PRESETS } from '../../../theme/themePresets.ts'
import { CustomThemeEditor } from './CustomThemeEditor.tsx'
import { typedTheme } from './typedTheme.ts'

export function CustomThemeManager() {
  const { themePreset, customThemes, removeCustomTheme } = useSharedSettingsStore()
  // Undefined unless the active theme is one of the user's own, which is also the condition for
  // showing Edit and Delete.
  const selected = customThemes.find(({ id }) => id === themePreset)
  // Reopens the editor on mount if a draft was kept, with the theme that the draft started from.
  const [edited, setEdited] = useState(() => typedTheme.read()?.initial)
  const [doomed, setDoomed] = useState<CustomTheme>()
  const [importFailed, setImportFailed] = useState(false)
  const fileInput = useRef<HTMLInputElement>(null)
  /** Incremented by each action, so that an import that finishes after the user's next action is dropped. */
  const lastAction = useRef(0)

  // Opens the editor on a theme, or closes it when given undefined. The kept draft is forgotten
  // before the state changes, because the editor reads it as it mounts.
  function edit(theme: CustomTheme | undefined) {
    lastAction.current += 1
    setImportFailed(false)
    typedTheme.forget()
    setEdited(theme)
  }
  function create() {
    // Resolves without the custom themes, because the id is then looked up among the built-in
    // presets. The non-null assertion below relies on getting a built-in id back.
    const { id } = resolveThemePreset(themePreset)
    const { light, dark } = selected ?? THEME_PRESETS.find((preset) => preset.id === id)!
    edit(withNewId({ version: 1, label: t('My theme'), light, dark }))
  }
  async function importFile(file: File) {
    // Takes its number before the wait. If this import is number 3 and the user presses New theme
    // while the file is being read, the counter stands at 4 when the text arrives, and the import
    // is dropped instead of replacing the open editor.
    const action = ++lastAction.current
    // The size is checked first, so an oversized file is never read into memory. A read error is
    // caught here because the caller doesn't wait for the promise.
    const text = file.size > MAX_THEME_FILE_LENGTH ? '' : await file.text().catch(() => '')
    if (action !== lastAction.current) return
    const theme = parseCustomThemeFile(text)
    if (theme) edit(withNewId(theme))
    else setImportFailed(true)
  }
  function remove() {
    if (doomed) removeCustomTheme(doomed.id)
    setDoomed(undefined)
  }
  return (
    <div className="space-y-2">
      <div className="flex flex-wrap gap-2">
        <Button variant="secondary" onPress={create}>
          <Plus aria-hidden />
          {t('New theme')}
        </Button>
        <Button variant="secondary" onPress={() => fileInput.current?.click()}>
          {t('Import')}
        </Button>
        {selected && (
          <>
            <Button variant="secondary" onPress={() => edit(selected)}>
              {t('Edit')}
            </Button>
            <Button variant="secondary" onPress={() => setDoomed(selected)}>
              {t('Delete')}
            </Button>
          </>
        )}
      </div>
      <input
        ref={fileInput}
        hidden
        type="file"
        accept=".json,application/json"
        onChange={({ target }) => {
          const file = target.files?.[0]
          target.value = '' // Lets the user choose the same file again.
          if (file) void importFile(file)
        }}
      />
      <FormError
        text={
          importFailed
            ? t("This file isn't a valid theme. Choose one that was exported from Quorvane.")
            : null
        }
      />
      {edited && <CustomThemeEditor key={edited.id} initial={edited} onClose={() => edit(undefined)} />}
      <ConfirmDialog
        isOpen={doomed !== undefined}
        title={t('Delete this theme?')}
        body={t('The theme will be removed. Export it first if you may want it back.')}
        confirmLabel={t('Delete')}
        onConfirm={remove}
        onClose={() => setDoomed(undefined)}
      />
    </div>
  )
}

/**
 * The id comes after the spread, so it wins over any id in the source. Importing the same file
 * twice gives two themes instead of overwriting the first.
 */
const withNewId = (theme: ThemeFile): CustomTheme => ({ ...theme, id: `custom:${crypto.randomUUID()}` })
