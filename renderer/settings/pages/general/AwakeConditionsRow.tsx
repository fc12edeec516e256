/*
 * Shows a settings row in which the user picks several conditions from a list. The row keeps no
 * state: the selection comes in as value, and each change is filtered, normalized and handed to
 * onChange. The same normalization is applied to the summary, so the text and the stored value
 * follow one rule.
 */
import { ListBox } from '@heroui/react/list-box'
import { ListBoxItem } from '@heroui/react/list-box-item'
import { Select } from '@heroui/react/select'
import {
  normalizePreventSleepWhen,
  PREVENT_SLEEP_CONDITIONS,
  type PreventSleepCondition,
} from '../../../contracts/settings/preventSleepConditions.ts'
import { msg, t } from '../../../frame/text/t.ts'
import { isSettingsEntryVisible, rowProps, type SettingsSearchEntry } from '../../search/defineRows.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'

/**
 * The texts are translated with t during rendering, not here.
 */
const LABELS = {
  working: msg('While agents work'),
  'computer-use': msg('During computer use'),
  'remote-access': msg('With remote access'),
  always: msg('Always'),
}

type Props = {
  row: SettingsSearchEntry
  value: PreventSleepCondition[]
  onChange: (conditions: PreventSleepCondition[]) => void
}

export function AwakeConditionsRow({ row, value, onChange }: Props) {
  if (!isSettingsEntryVisible(row)) return null
  // An empty selection joins to an empty string, which the fallback turns into "Never".
  const summary =
    normalizePreventSleepWhen(value)
      .map((id) => t(LABELS[id]))
      .join(' · ') || t('Never')
  // No host supports agents that control the screen. Show this condition only if it is already selected, so
  // that the user can remove it.
  const offered = PREVENT_SLEEP_CONDITIONS.filter((id) => id !== 'computer-use' || value.includes(id))

  // The list passes all selected keys, not just the changed one. With value ["always"], selecting
  // "working" gives both keys; "always" is dropped because it was already selected, which leaves
  // ["working"]. With value ["working"], selecting "always" keeps it, because it is new. Filtering
  // the offered list also keeps its order and ignores unknown keys.
  function handleChange(keys: readonly unknown[]) {
    // "Always" includes all other conditions. So if the user selects one of them, deselect "always".
    const chosen = offered.filter((id) => keys.includes(id) && !(id === 'always' && value.includes(id)))
    onChange(normalizePreventSleepWhen(chosen))
  }
  return (
    <SettingsRow {...rowProps(row)}>
      <Select
        aria-label={t(row.title)}
        selectionMode="multiple"
        className="min-w-55 max-w-80"
        value={value}
        onChange={handleChange}
      >
        <Select.Trigger>
          <Select.Value className="truncate text-foreground!">
            <span title={summary}>{summary}</span>
          </Select.Value>
          <Select.Indicator />
        </Select.Trigger>
        <Select.Popover placement="bottom end">
          <ListBox escapeKeyBehavior="none">
            {offered.map((id) => (
              <ListBoxItem key={id} id={id} textValue={t(LABELS[id])}>
                {t(LABELS[id])}
                <ListBoxItem.Indicator />
              </ListBoxItem>
            ))}
          </ListBox>
        </Select.Popover>
      </Select>
    </SettingsRow>
  )
}
