import { type ReactNode, useId } from 'react'
import { Select } from '../../frame/controls/select/Select.tsx'
import type { SelectOption } from '../../frame/controls/select/selectOption.ts'
import { SwitchLabel } from '../../frame/controls/SwitchLabel.tsx'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { isSettingsEntryVisible, rowProps, type SettingsSearchEntry } from '../search/defineRows.ts'
import { SettingsRow } from '../../frame/controls/SettingsForm.tsx'

/* Rows with the most common controls. They render nothing if the row doesn't apply to this window. */

type RowProps<Value> = {
  row: SettingsSearchEntry
  /** Replaces the row's own description. */
  description?: ReactNode
  value: Value
  onChange: (value: Value) => void
  isDisabled?: boolean | undefined
}

export function SwitchRow({ row, description, value, onChange, isDisabled = false }: RowProps<boolean>) {
  const descriptionId = useId()
  if (!isSettingsEntryVisible(row)) return null
  const texts = rowProps(row)
  return (
    <SettingsRow {...texts} description={description ?? texts.description} descriptionId={descriptionId}>
      <SwitchLabel
        aria-label={texts.title}
        aria-describedby={descriptionId}
        isSelected={value}
        isDisabled={isDisabled}
        onChange={onChange}
      />
    </SettingsRow>
  )
}

type SelectRowProps<Id extends string> = RowProps<Id> & {
  options: readonly (SelectOption & { id: Id })[]
  /** In pixels, at the default text size. */
  width?: number
}

export function SelectRow<Id extends string>({
  row,
  description,
  options,
  value,
  onChange,
  isDisabled = false,
  width = 160,
}: SelectRowProps<Id>) {
  // On a phone the text is larger, so in some languages a fixed width would cut it off.
  const widthRule = useCompactLayout() ? 'minWidth' : 'width'
  if (!isSettingsEntryVisible(row)) return null
  const texts = rowProps(row)
  function handleChange(id: string) {
    const chosen = options.find((option) => option.id === id)
    if (chosen) onChange(chosen.id)
  }
  return (
    <SettingsRow {...texts} description={description ?? texts.description}>
      <div className="max-w-full" style={{ [widthRule]: `min(${width / 16}rem, 100vw - 3rem)` }}>
        <Select
          fullWidth
          aria-label={texts.title}
          options={options}
          value={value}
          isDisabled={isDisabled}
          onChange={handleChange}
        />
      </div>
    </SettingsRow>
  )
}
