import { Input } from '@heroui/react/input'
import { t } from '../../frame/text/t.ts'
import { rowProps } from '../search/defineRows.ts'
import { SettingsRow } from '../../frame/controls/SettingsForm.tsx'
import { useEditedText } from './useEditedText.ts'

type Props = {
  row: Parameters<typeof rowProps>[0]
  value: number
  step?: number
  max?: number
  /**
   * Whether to ignore negative numbers, fractions and numbers above `max`. By default, a fraction is rounded
   * down, and a number outside the range becomes 0 or `max`.
   */
  isExact?: boolean
  onChange: (value: number) => void
}

/** Saves when the field loses the focus. Otherwise, typing 30 would first save a 3. */
export function WholeNumberRow({
  row,
  value,
  step = 1,
  max = Number.MAX_SAFE_INTEGER,
  isExact,
  onChange,
}: Props) {
  const text = useEditedText(String(value), (typed) => {
    const number = Number.parseFloat(typed)
    const fitted = Math.min(Math.max(Math.floor(number), 0), max)
    if (isExact ? fitted === number : !Number.isNaN(fitted)) onChange(fitted)
  })
  return (
    <SettingsRow {...rowProps(row)}>
      <Input
        {...text}
        type="number"
        inputMode="numeric"
        min={0}
        max={max}
        step={step}
        aria-label={t(row.title)}
        className="w-24 tabular-nums"
        onKeyDown={({ key }) => key === 'Enter' && text.onBlur()}
      />
    </SettingsRow>
  )
}
