/*
 * A controlled checkbox with a fixed label: the caller holds the checked state and stores the
 * choice, and fullWidth changes only the layout.
 */
import { Checkbox } from '@heroui/react/checkbox'
import { t } from '../text/t.ts'

type Props = { checked: boolean; onChange: (checked: boolean) => void; fullWidth?: boolean }

export function DontAskAgainCheckbox({ checked, onChange, fullWidth }: Props) {
  return (
    <Checkbox isSelected={checked} onChange={onChange}>
      <Checkbox.Content className={fullWidth ? 'h-row w-full' : 'mt-1 text-xs'}>
        <Checkbox.Control>
          <Checkbox.Indicator />
        </Checkbox.Control>
        {t("Don't ask again")}
      </Checkbox.Content>
    </Checkbox>
  )
}
