/*
 * Shows a select field whose options open in a popover. The selected option is looked up once, and
 * both the text in the field and the selection in the list follow from it, so the two can't
 * disagree. Long lists go through a virtualizer, while short ones are rendered whole.
 */
import { Label } from '@heroui/react/label'
import { ListBox } from '@heroui/react/list-box'
import { ListBoxItem } from '@heroui/react/list-box-item'
import { Select as KitSelect } from '@heroui/react/select'
import { ListLayout, Virtualizer } from 'react-aria-components/Virtualizer'
import { t } from '../../text/t.ts'
import { findSelected, type SelectOption, type SelectProps } from './selectOption.ts'
import { NoOptions, OptionText, SelectedText } from './SelectTexts.tsx'

/** Longer lists render only the visible rows. */
const LONGEST_PLAIN_LIST = 200

/**
 * `popoverProps` come after the defaults, so callers can replace the placement or the class name.
 */
export function PopoverSelect({
  label,
  options,
  value,
  onChange,
  triggerClassName,
  popoverProps,
  placeholder,
  ...props
}: SelectProps) {
  // 200 options are still rendered whole, 201 are not. The virtualizer gives all rows the same
  // height, so a single option with a detail line raises every row from 28 to 48 px.
  const isLong = options.length > LONGEST_PLAIN_LIST
  const selected = findSelected(options, value)
  return (
    <KitSelect
      {...props}
      allowsEmptyCollection
      value={selected?.id ?? null}
      onChange={(key) => onChange(key === null ? '' : String(key))}
    >
      {label && <Label>{label}</Label>}
      <KitSelect.Trigger className={triggerClassName}>
        <KitSelect.Value>
          {selected ? <SelectedText option={selected} /> : (placeholder ?? t('Choose…'))}
        </KitSelect.Value>
        <KitSelect.Indicator />
      </KitSelect.Trigger>
      <KitSelect.Popover
        placement="bottom start"
        className={isLong ? 'w-(--trigger-width)' : undefined}
        {...popoverProps}
      >
        {isLong ? (
          <Virtualizer
            layout={ListLayout}
            layoutOptions={{ rowHeight: options.some(({ detail }) => detail) ? 48 : 28 }}
          >
            <ListBox className="max-h-60 overflow-y-auto">{options.map(optionRow)}</ListBox>
          </Virtualizer>
        ) : (
          <ListBox renderEmptyState={() => <NoOptions />}>{options.map(optionRow)}</ListBox>
        )}
      </KitSelect.Popover>
    </KitSelect>
  )
}

/**
 * The row's content is made of elements, so `textValue` supplies the plain text that typing ahead
 * in the list searches.
 */
function optionRow(option: SelectOption) {
  return (
    <ListBoxItem key={option.id} id={option.id} textValue={option.label} isDisabled={option.isDisabled}>
      <OptionText option={option} />
      <ListBoxItem.Indicator />
    </ListBoxItem>
  )
}
