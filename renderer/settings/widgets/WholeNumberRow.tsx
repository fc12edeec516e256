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
  /** Takes nothing but whole numbers from 0 on, where others are rounded to the nearest that fits. */
  isExact?: boolean
  onChange: (value: number) => void
}

/** Written when the field is left: on the way to 30, a 3 would take effect. */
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
