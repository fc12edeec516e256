/*
 * Connects the font field to the stored terminal font and to the fonts installed on the computer.
 * The list of fonts loads on its own if access is already granted, and otherwise when the user
 * presses the button. The field works in every state of the list, because a name can also be
 * typed. If the permission query fails, the list stays idle and the button remains the way to load
 * it.
 */
import { useCallback, useEffect, useState } from 'react'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { t } from '../../../frame/text/t.ts'
import { rowProps } from '../../search/defineRows.ts'
import { TERMINAL_ROWS } from '../../search/rows/terminal.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { FontFamilyCombobox } from './FontFamilyCombobox.tsx'
import { canListLocalFonts, listLocalFontFamilies, mayListLocalFonts } from './localFonts.ts'
import { fontOptions } from './terminalOptions.ts'

/**
 * Only a ready list has families. Declaring them as undefined for the other states lets the row
 * read them without checking the status first.
 */
type FontList =
  | { status: 'idle' | 'loading' | 'failed'; families?: undefined }
  | { status: 'ready'; families: string[] }

export function TerminalFontFamilyRow() {
  const value = useSharedSettingsStore((settings) => settings.terminalFontFamily)
  const [list, setList] = useState<FontList>({ status: 'idle' })
  // The callback stays the same between renders. Otherwise, the effect below would run again after
  // each render.
  const load = useCallback(async () => {
    // This status disables the button, so it can't start a second load meanwhile.
    setList({ status: 'loading' })
    // An error is treated like an empty list, which is also the result of a refusal. Both end as
    // failed, which shows the hint to type a name and leaves the button enabled for another try.
    const families = await listLocalFontFamilies().catch(() => [])
    setList(families.length > 0 ? { status: 'ready', families } : { status: 'failed' })
  }, [])
  // Load the fonts only if the user has already allowed access to them, so that opening the page never shows
  // the browser's permission prompt.
  useEffect(() => ignoreFailure(mayListLocalFonts().then((may) => (may ? load() : undefined))), [load])

  return (
    <SettingsRow {...rowProps(TERMINAL_ROWS.terminalFontFamily)} className="items-start!">
      <div className="flex w-full flex-col items-end sm:w-60 gap-1 text-xs text-muted">
        <FontFamilyCombobox
          value={value}
          options={fontOptions(list.families, value)}
          onChange={useSharedSettingsStore.getState().setTerminalFontFamily}
        />
        {!canListLocalFonts() && <p>{t("This browser can't list the installed fonts.")}</p>}
        {canListLocalFonts() && list.status !== 'ready' && (
          <Button
            size="sm"
            variant="ghost"
            isDisabled={list.status === 'loading'}
            onPress={() => void load()}
          >
            {list.status === 'loading' ? t('Loading fonts…') : t('List installed fonts')}
          </Button>
        )}
        {list.status === 'failed' && (
          <p role="status">{t("The fonts couldn't be listed. Type a name instead.")}</p>
        )}
      </div>
    </SettingsRow>
  )
}
