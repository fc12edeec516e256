/*
 * Shows the shells that the host reports in two select rows, and a text field for the arguments.
 * Both rows get their options from the same loaded list, but the internal shell is chosen from a
 * list without the "cmd" kind. Each change goes straight to the settings store, for the arguments
 * with every edit of the text.
 */
import { Input } from '@heroui/react/input'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { useLoaded } from '../../../frame/util/useLoaded.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { rowProps } from '../../search/defineRows.ts'
import { TERMINAL_ROWS as ROWS } from '../../search/rows/terminal.ts'
import { SettingsGroup, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { SelectRow } from '../../widgets/settingRows.tsx'
import { windowsShellChoice } from './terminalOptions.ts'

export function WindowsShellRows() {
  const settings = useSharedSettingsStore()
  // The list can be undefined, for example before the host has answered, so the code below must
  // not rely on it.
  const shells = useLoaded('shells', () => callHost('getAvailableWindowsShells')).value
  // Combines the offered shells with the stored path into the props that both select rows share,
  // so that they behave alike.
  function choice(offered: typeof shells, stored: string) {
    const { options, value } = windowsShellChoice(offered, stored)
    // Without options, there is nothing to choose, so the row is disabled instead of opening an
    // empty list.
    return { options, value, width: 320, isDisabled: options.length === 0 }
  }
  return (
    <SettingsGroup
      title={t('Windows shells')}
      description={t('For projects on Windows. Projects in WSL use the shell of their distribution.')}
      className="border-b pb-4"
    >
      <SelectRow
        row={ROWS.windowsShell}
        {...choice(shells, settings.windowsShellPath)}
        onChange={settings.setWindowsShellPath}
      />
      <SelectRow
        row={ROWS.windowsInternalShell}
        {...choice(
          shells?.filter(({ kind }) => kind !== 'cmd'),
          settings.windowsInternalShellPath,
        )}
        onChange={settings.setWindowsInternalShellPath}
      />
      <SettingsRow {...rowProps(ROWS.windowsShellArguments)}>
        <Input
          aria-label={t(ROWS.windowsShellArguments.title)}
          className="w-80 max-w-full font-mono"
          maxLength={8192}
          spellCheck={false}
          value={settings.windowsShellArguments}
          onChange={(event) => settings.setWindowsShellArguments(event.target.value)}
        />
      </SettingsRow>
    </SettingsGroup>
  )
}
