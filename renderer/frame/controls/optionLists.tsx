import { Switch } from '@heroui/react/switch'
import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import { ListBox, ListBoxItem, Text } from 'react-aria-components/ListBox'
import { ListLayout, Virtualizer } from 'react-aria-components/Virtualizer'
import { OptionsHeader } from './OptionsHeader.tsx'

/* The building blocks of pickers: lists for popovers, and rows for sheets. */

export type PickerOption = {
  id: string
  label: string
  icon?: ReactNode
  hint?: string
  trailing?: ReactNode
  isDisabled?: boolean
  /** Draws a line above the option. */
  startsSection?: boolean
}

type ListProps = {
  label: string
  options: readonly PickerOption[]
  value: string | undefined
  /** Choosing the selected option again calls this, too. */
  onSelect: (id: string) => void
}

const MAX_PLAIN_OPTIONS = 200

const SECTION_START =
  'relative mt-2 before:absolute before:inset-x-0 before:-top-1 before:border-t before:border-separator'

export const OPTION_ROW =
  'flex min-h-row items-center gap-2 rounded-md px-2 py-1 text-foreground outline-none select-none data-disabled:opacity-45 data-focused:bg-default'

function OptionList({ label, options, value, onSelect, takesFocus }: ListProps & { takesFocus?: boolean }) {
  const isLong = options.length > MAX_PLAIN_OPTIONS
  const list = (
    <ListBox
      aria-label={label}
      items={options}
      // oxlint-disable-next-line jsx-a11y/no-autofocus -- the picker has just opened
      autoFocus={takesFocus}
      shouldFocusOnHover
      // Select an option when the press ends, because the picker closes at once. If it closed earlier, the
      // rest of the press would land on what is below it, and move the focus there.
      shouldSelectOnPressUp
      selectionMode="single"
      escapeKeyBehavior="none"
      selectedKeys={value === undefined ? [] : [value]}
      // If the user presses the option that is already selected, the component library reports an empty
      // selection. Call `onSelect` with the current value then.
      onSelectionChange={(keys) => {
        const [id = value] = keys === 'all' ? [] : keys
        if (id !== undefined) onSelect(String(id))
      }}
      className={`quorvane-menu max-h-60 min-h-0 overflow-y-auto outline-none ${isLong ? 'w-64' : 'p-1'}`}
    >
      {({ id, label: text, icon, hint, trailing, isDisabled, startsSection }) => (
        <ListBoxItem
          id={id}
          textValue={text}
          isDisabled={isDisabled}
          className={`${OPTION_ROW} ${startsSection ? SECTION_START : ''}`}
        >
          {icon}
          {/* The hint is part of the accessible name, because users of voice control say what they see. */}
          <Text slot="label" className="flex min-w-0 flex-1 flex-col">
            <span className="truncate">{text}</span>{' '}
            {hint && !isLong && <span className="text-xs text-muted">{hint}</span>}
          </Text>
          {trailing}
          <Check aria-hidden className={`size-3.5 shrink-0 text-accent ${id === value ? '' : 'invisible'}`} />
        </ListBoxItem>
      )}
    </ListBox>
  )
  if (!isLong) return list
  return (
    <Virtualizer layout={ListLayout} layoutOptions={{ rowSize: 28, padding: 4 }}>
      {list}
    </Virtualizer>
  )
}

export function OptionColumn({
  hasNeighbor,
  ...list
}: ListProps & { hasNeighbor?: boolean; takesFocus?: boolean }) {
  return (
    <div className={`flex min-h-0 min-w-0 flex-1 flex-col ${hasNeighbor ? 'border-e border-separator' : ''}`}>
      <OptionsHeader>{list.label}</OptionsHeader>
      <OptionList {...list} />
    </div>
  )
}

/** A list to choose one option from, in the form that fits a popover or a sheet. */
export function OptionChoice({ inSheet, ...list }: ListProps & { inSheet: boolean }) {
  if (!inSheet) return <OptionList {...list} takesFocus />
  return (
    <div className="m-sheet-list">
      <SheetOptionRows {...list} />
    </div>
  )
}

function SheetOptionRows({ options, value, onSelect }: ListProps) {
  return options.map((option) => (
    <SheetOptionRow key={option.id} option={option} isChosen={option.id === value} onSelect={onSelect} />
  ))
}

export function SheetOptionSection(list: ListProps) {
  return (
    <div role="group" aria-label={list.label}>
      <OptionsHeader>{list.label}</OptionsHeader>
      <SheetOptionRows {...list} />
    </div>
  )
}

export function SheetOptionRow(props: {
  option: PickerOption
  isChosen: boolean
  onSelect: (id: string) => void
}) {
  const { id, label, icon, hint, isDisabled } = props.option
  return (
    <button
      type="button"
      className="m-sheet-action"
      aria-pressed={props.isChosen}
      disabled={isDisabled}
      onClick={() => props.onSelect(id)}
    >
      {icon}
      <span className="flex min-w-0 flex-1 flex-col">
        <span className="truncate">{label}</span>
        {hint && <span className="text-xs text-muted">{hint}</span>}
      </span>
      {props.option.trailing}
      {props.isChosen && <Check aria-hidden className="size-4 shrink-0 text-accent" />}
    </button>
  )
}

export function OptionToggleRow({
  label,
  value,
  onChange,
}: {
  label: string
  value: boolean
  onChange: (value: boolean) => void
}) {
  return (
    <Switch isSelected={value} onChange={onChange} className="w-full">
      <Switch.Content className="flex min-h-row w-full items-center justify-between gap-4 px-2 font-normal">
        {label}
        <Switch.Control>
          <Switch.Thumb />
        </Switch.Control>
      </Switch.Content>
    </Switch>
  )
}
