/*
 * Builds the settings page for the terminal from rows that read and write the shared settings
 * store. Most rows pass a stored value and its setter straight through. Font sizes and the scroll
 * speed are numbers in the store but strings in the select rows, so they are converted in both
 * directions. Moving the terminal takes an extra step, because the panel that shows it has state
 * in another store.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { useShellTabStore } from '../../../terminal/shell/useShellTabStore.ts'
import { isSettingsEntryVisible } from '../../search/defineRows.ts'
import { TERMINAL_ROWS as ROWS } from '../../search/rows/terminal.ts'
import { settingsSectionLabel } from '../../sectionList.tsx'
import { SettingsPage } from '../../../frame/controls/SettingsForm.tsx'
import { SelectRow, SwitchRow } from '../../widgets/settingRows.tsx'
import { FONT_SIZE_OPTIONS } from '../fontSizeOptions.ts'
import { TerminalFontFamilyRow } from './TerminalFontFamilyRow.tsx'
import { WindowsShellRows } from './WindowsShellRows.tsx'

/**
 * The steps 0 to 9 become the IDs "1" to "10" with the labels "1×" to "10×". The IDs have to be
 * the plain text of the number, because the stored speed is matched through String() and saved
 * through Number().
 */
const SCROLL_SPEEDS = Array.from({ length: 10 }, (_, step) => ({
  id: String(step + 1),
  label: `${step + 1}×`,
}))

/**
 * The visibility of the first Windows row decides for the whole group: if it is hidden, the choice
 * of the internal shell and the shell arguments disappear as well.
 */
export function TerminalSettingsSection() {
  // Without a selector, the page renders again after any change in the store. This also keeps the
  // values passed to the rows current.
  const settings = useSharedSettingsStore()
  return (
    <SettingsPage title={settingsSectionLabel('terminal')}>
      <SelectRow
        row={ROWS.terminalPosition}
        options={[
          { id: 'bottom', label: t('At the bottom') },
          { id: 'right', label: t('On the right') },
        ]}
        value={settings.terminalPosition}
        onChange={moveTerminal}
      />
      {isSettingsEntryVisible(ROWS.windowsShell) && <WindowsShellRows />}
      <SwitchRow
        row={ROWS.autoShowTerminalPanel}
        value={settings.autoShowTerminalPanel}
        onChange={settings.setAutoShowTerminalPanel}
      />
      <SwitchRow
        row={ROWS.collapseTerminalComposer}
        value={settings.collapseTerminalComposer}
        onChange={settings.setCollapseTerminalComposer}
      />
      <SelectRow
        row={ROWS.cliPickerTarget}
        options={[
          { id: 'ask', label: t('Ask each time') },
          { id: 'terminal', label: t('Terminal') },
          { id: 'composer', label: t('Composer') },
        ]}
        value={settings.cliPickerTarget}
        onChange={settings.setCliPickerTarget}
      />
      <TerminalFontFamilyRow />
      <SelectRow
        row={ROWS.agentTerminalFontSize}
        options={FONT_SIZE_OPTIONS}
        value={String(settings.agentTerminalFontSize)}
        onChange={(size) => settings.setAgentTerminalFontSize(Number(size))}
      />
      <SelectRow
        row={ROWS.terminalPanelFontSize}
        options={FONT_SIZE_OPTIONS}
        value={String(settings.terminalPanelFontSize)}
        onChange={(size) => settings.setTerminalPanelFontSize(Number(size))}
      />
      <SelectRow
        row={ROWS.scrollSpeed}
        options={SCROLL_SPEEDS}
        value={String(settings.scrollSpeed)}
        onChange={(speed) => settings.setScrollSpeed(Number(speed))}
      />
    </SettingsPage>
  )
}

/**
 * Reads the stores at the time of the call instead of subscribing to them, so it can stay outside
 * the component. A closed terminal, or a move to the bottom, leaves the selected tab of the right
 * panel as it is.
 */
function moveTerminal(position: 'right' | 'bottom'): void {
  useSharedSettingsStore.getState().setTerminalPosition(position)
  // In the right panel, the terminal is one of several tabs. Select its tab, so that an open terminal stays
  // visible after the move.
  if (position === 'right' && useShellTabStore.getState().isOpen)
    usePanelStore.getState().setRightPanelTab('terminal')
}
