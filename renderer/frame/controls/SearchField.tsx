/*
 * Renders a search input with a button that clears it. The caller owns the text: typing, Escape
 * and the button each report through `onChange`, and the field shows whatever `value` comes back.
 * Other input props go to the input itself, but `className` styles the box around it.
 */
import { Search, X } from 'lucide-react'
import { type ComponentProps, type KeyboardEvent, type ReactNode, useId } from 'react'
import { isComposing } from '../util/isComposing.ts'
import { t } from '../text/t.ts'
import { IconButton } from './IconButton.tsx'

export interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange' | 'type'> {
  /** The accessible name, and the default placeholder. */
  label: string
  value: string
  onChange: (value: string) => void
  /** Shown at the end of the field: a count, a key hint or a switch. */
  trailing?: ReactNode
}

/** Escape clears the field. In an empty field, it reaches the elements around it. */
export function SearchField({
  label,
  value,
  onChange,
  trailing,
  onKeyDown,
  className = '',
  ...props
}: SearchFieldProps) {
  const ownId = useId()
  // A caller's id takes precedence. `clear` finds the input by this id, so both must use the same
  // one.
  const id = props.id ?? ownId
  function handleKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    // While an input method is composing, Escape belongs to it. The caller's `onKeyDown` gets each
    // key except an Escape that clears the field.
    if (event.key !== 'Escape' || value === '' || isComposing(event)) return onKeyDown?.(event)
    event.preventDefault()
    // Otherwise the same key press could also close a dialog around the field.
    event.stopPropagation()
    onChange('')
  }
  function clear() {
    onChange('')
    // The clear button disappears once the text is empty, so the focus returns to the input.
    document.getElementById(id)?.focus()
  }
  return (
    <div
      className={`flex h-control min-w-0 items-center gap-1.5 rounded-md bg-field pr-0.5 pl-2 ring-focus has-[input:focus]:ring-1 ${className}`}
    >
      <Search aria-hidden className="size-3.5 shrink-0 text-muted" />
      <input
        type="text"
        role="searchbox"
        aria-label={label}
        placeholder={label}
        autoComplete="off"
        autoCapitalize="off"
        spellCheck={false}
        {...props}
        id={id}
        className="h-full min-w-0 flex-1 bg-transparent text-sm outline-none placeholder:text-muted"
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={handleKeyDown}
      />
      {value !== '' && (
        <IconButton size="sm" label={t('Clear search')} tooltip={false} excludeFromTabOrder onPress={clear}>
          <X />
        </IconButton>
      )}
      {trailing}
    </div>
  )
}
