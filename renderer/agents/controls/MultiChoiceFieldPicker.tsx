/*
 * Renders a field button that opens a multiple-choice menu: rows in a sheet when `mobile` is set,
 * a keyboard-driven list box otherwise. The selection belongs to the caller. Each render narrows
 * `value` to the offered ids, both layouts draw their check marks from that narrowed list, and a
 * choice goes back through `onChange` as a complete new list. Only the open state lives here, and
 * choosing doesn't touch it.
 */
import { Check } from 'lucide-react'
import { ListBox, ListBoxItem } from 'react-aria-components/ListBox'
import type { ButtonProps } from '../../frame/controls/Button.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { OPTION_ROW, type PickerOption, SheetOptionRow } from '../../frame/controls/optionLists.tsx'
import { PickerTrigger } from './PickerTrigger.tsx'
import { usePickerOpenState } from './usePickerOpenState.ts'

type Props = {
  'aria-label': string
  /**
   * May hold ids that `options` lacks. They aren't removed on display, but with the next change.
   */
  value: readonly string[]
  options: readonly PickerOption[]
  /**
   * Receives the whole new selection, not the id that changed.
   */
  onChange: (ids: string[]) => void
  /** The button's text, which describes the selection. */
  summary: string
  /**
   * This and the next two props reach `PickerTrigger` unchanged through `...trigger`.
   */
  variant?: ButtonProps['variant']
  className?: string
  isDisabled?: boolean
}

/**
 * Selects any number of options. The menu stays open after a choice. Drops selected ids that are no longer
 * offered.
 */
export function MultiChoiceFieldPicker({
  'aria-label': label,
  value,
  options,
  onChange,
  summary,
  ...trigger
}: Props) {
  const { mobile } = useResponsiveMenuMode()
  const { isOpen, setOpen } = usePickerOpenState({})
  // Keeps the order of `value`. With `['gone', 'a']` and the options `a` and `b`, this is `['a']`,
  // and choosing `b` reports `['a', 'b']`.
  const chosen = value.filter((id) => options.some((option) => option.id === id))
  // Used by the sheet's rows. The list box works out the new set itself from `selectedKeys`.
  const toggle = (id: string) =>
    onChange(chosen.includes(id) ? chosen.filter((each) => each !== id) : [...chosen, id])

  // Select-all in the list box reports `'all'` instead of keys, so it is expanded to the ids of
  // the enabled options. Escape is set not to clear the selection.
  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={label}
      placement="bottom start"
      contentClassName="max-w-80 min-w-(--trigger-width)"
      dialogClassName="flex flex-col p-0"
      trigger={
        <PickerTrigger
          appearance="field"
          label={label}
          text={summary}
          tooltip={summary}
          onOpen={() => setOpen(true)}
          {...trigger}
        />
      }
    >
      {mobile ? (
        <div className="m-sheet-list">
          {options.map((option) => (
            <SheetOptionRow
              key={option.id}
              option={option}
              isChosen={chosen.includes(option.id)}
              onSelect={toggle}
            />
          ))}
        </div>
      ) : (
        <ListBox
          aria-label={label}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the picker has just opened
          autoFocus
          shouldFocusOnHover
          selectionMode="multiple"
          escapeKeyBehavior="none"
          selectedKeys={chosen}
          onSelectionChange={(keys) =>
            onChange(
              keys === 'all'
                ? options.flatMap(({ id, isDisabled }) => (isDisabled ? [] : id))
                : [...keys].map(String),
            )
          }
          className="quorvane-menu max-h-60 min-h-0 overflow-y-auto p-1 outline-none"
        >
          {options.map(({ id, label: text, icon, isDisabled }) => (
            <ListBoxItem key={id} id={id} textValue={text} isDisabled={isDisabled} className={OPTION_ROW}>
              {icon}
              <span className="flex-1 truncate">{text}</span>
              <Check
                aria-hidden
                className={`size-3.5 shrink-0 text-accent ${chosen.includes(id) ? '' : 'invisible'}`}
              />
            </ListBoxItem>
          ))}
        </ListBox>
      )}
    </ResponsiveMenuSurface>
  )
}
