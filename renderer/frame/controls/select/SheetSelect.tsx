/*
 * Shows a field with the selected option, and opens a sheet of buttons to choose another. The
 * caller owns the value, while this component holds only whether the sheet is open and whether the
 * field has the focus. Because the library's select isn't rendered here, the code sets the class
 * names, data attributes and style state of the field itself. A choice closes the sheet and
 * reports the option's id to the caller.
 */
import { Label } from '@heroui/react/label'
import Check from 'lucide-react/icons/check'
import ChevronDown from 'lucide-react/icons/chevron-down'
import { type FocusEvent, type KeyboardEvent, useId, useState } from 'react'
import { t } from '../../text/t.ts'
import { ResponsiveMenuSurface } from '../ResponsiveMenuSurface.tsx'
import { findSelected, type SelectProps } from './selectOption.ts'
import { NoOptions, OptionText, SelectedText } from './SelectTexts.tsx'

/**
 * Turns false into undefined so that React omits the attribute. A false data attribute would be
 * written as the text "false", and selectors such as `[data-open]` would still match it.
 */
const mark = (isSet: boolean | undefined) => isSet || undefined

/** Looks like the component library's select, but opens its options in a bottom sheet. */
export function SheetSelect(props: SelectProps) {
  const { label, options, value, onChange, isDisabled, isInvalid, placeholder } = props
  const id = useId()
  const [isOpen, setOpen] = useState(false)
  const focus = useFieldFocus(props)
  const selected = findSelected(options, value)
  // Without a visible label or `aria-labelledby`, the button's name refers to the button itself,
  // which contributes its `aria-label`. With the label "Bread" and the option "rye", the full name
  // is "Bread rye".
  const name = label ?? props['aria-label']
  // As in the component library's select, the accessible name consists of the label and the selected option.
  const nameIds = [label ? `${id}label` : (props['aria-labelledby'] ?? `${id}button`), `${id}value`].join(' ')

  // Without `preventDefault`, the arrow keys would also scroll the page. Enter and the space bar
  // need no code, because the browser turns them into a click on the button.
  const handleKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    setOpen(true)
  }
  return (
    <>
      <div
        id={props.id}
        className={fieldClass(props)}
        style={fieldStyle(props, { ...focus.state, isOpen })}
        data-invalid={mark(isInvalid)}
        {...focus.handlers}
      >
        {label && <Label id={`${id}label`}>{label}</Label>}
        <button
          id={`${id}button`}
          type="button"
          className={`select__trigger${props.fullWidth ? ' select__trigger--full-width' : ''} ${props.triggerClassName ?? ''}`}
          aria-label={name}
          aria-labelledby={nameIds}
          aria-describedby={props['aria-describedby']}
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          disabled={isDisabled}
          onClick={() => setOpen(true)}
          onKeyDown={handleKeyDown}
        >
          <span
            id={`${id}value`}
            className="select__value"
            data-slot="select-value"
            data-placeholder={mark(!selected)}
          >
            {selected ? <SelectedText option={selected} /> : (placeholder ?? t('Choose…'))}
          </span>
          <ChevronDown className="select__indicator size-4" data-open={mark(isOpen)} />
        </button>
      </div>
      <ResponsiveMenuSurface
        isPicker
        isOpen={isOpen}
        onOpenChange={setOpen}
        label={name ?? t('Options')}
        trigger={null}
      >
        <div className="m-sheet-list">
          {options.length === 0 && <NoOptions />}
          {options.map((option) => (
            <button
              key={option.id}
              type="button"
              className="m-sheet-action"
              disabled={option.isDisabled}
              aria-pressed={option === selected}
              onClick={() => {
                // React renders both updates together, so the sheet starts to close with the new
                // value already set. `isPicker` lets the check mark move during that time.
                setOpen(false)
                onChange(option.id)
              }}
            >
              <OptionText option={option} />
              {option === selected && <Check className="size-4 text-accent" />}
            </button>
          ))}
        </div>
      </ResponsiveMenuSurface>
    </>
  )
}

/**
 * A full-width field with the class name "wide" gets `m-field-picker select select--primary
 * select--full-width wide`.
 */
function fieldClass({ variant = 'primary', fullWidth, className }: SelectProps) {
  const own = `m-field-picker select select--${variant}${fullWidth ? ' select--full-width' : ''}`
  return typeof className === 'string' ? `${own} ${className}` : own
}

interface FieldState {
  isFocused: boolean
  isFocusVisible: boolean
  isOpen: boolean
}

/**
 * The library accepts a function as `style` and calls it with the state of the field. Here that
 * call is made by hand, with an empty `defaultStyle` because the field has no inline style of its
 * own.
 */
function fieldStyle(
  { style, isDisabled = false, isInvalid = false, isRequired = false }: SelectProps,
  state: FieldState,
) {
  if (typeof style !== 'function') return style
  return style({ ...state, isDisabled, isInvalid, isRequired, defaultStyle: {} })
}

/** Tracks the focus of the field as a whole. Moving between its parts counts neither as focus nor as blur. */
function useFieldFocus({ onFocus, onBlur }: SelectProps) {
  const [state, setState] = useState({ isFocused: false, isFocusVisible: false })
  // `relatedTarget` is the element that loses the focus in a focus event, and the one that
  // receives it in a blur event. It is null when the focus comes from or goes to nowhere in the
  // page, which counts as outside. The sheet isn't a child of the field, so it counts as outside
  // too.
  const isWithin = (event: FocusEvent) => event.currentTarget.contains(event.relatedTarget)
  const handlers = {
    onFocus(event: FocusEvent<HTMLElement>) {
      // Updated even for moves within the field, because the focus ring may be needed on one part
      // and not on another. The caller hears only about the focus entering the field.
      setState({ isFocused: true, isFocusVisible: event.target.matches(':focus-visible') })
      if (!isWithin(event)) onFocus?.(event)
    },
    onBlur(event: FocusEvent<HTMLElement>) {
      if (isWithin(event)) return
      setState({ isFocused: false, isFocusVisible: false })
      onBlur?.(event)
    },
  }
  return { state, handlers }
}
