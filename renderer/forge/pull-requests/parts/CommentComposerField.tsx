import type { KeyboardEvent, ReactNode } from 'react'
import { useGrownHeight } from '../../../frame/controls/useGrownHeight.ts'

type Props = {
  ariaLabel: string
  placeholder?: string
  value: string
  onChange: (value: string) => void
  onKeyDown?: (event: KeyboardEvent<HTMLTextAreaElement>) => void
  disabled?: boolean
  /** Larger, for touch screens. */
  large?: boolean
  /** The field scrolls beyond this height. */
  maxRows: number
  focusOnMount?: boolean
  /** Shown at the end of the field, such as a submit button. `disabled` doesn't apply to it. */
  trailing?: ReactNode
}

/** A text field that starts with one line and grows with its text. */
export function CommentComposerField(props: Props) {
  const { ariaLabel, value, onChange, disabled = false, large = false, maxRows, trailing } = props
  const field = useGrownHeight()
  return (
    <div
      className={`flex items-end rounded-md bg-field ring-focus has-[textarea:focus]:ring-1 ${large ? 'min-h-11' : 'min-h-9'} ${disabled ? 'opacity-60' : ''}`}
    >
      <textarea
        data-writes-on
        ref={field}
        rows={1}
        aria-label={ariaLabel}
        {...(props.placeholder && { placeholder: props.placeholder })}
        value={value}
        disabled={disabled}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has opened the form to write
        autoFocus={props.focusOnMount}
        style={{ maxHeight: `${maxRows * 1.25}rem` }}
        className={`field-sizing-content min-w-0 flex-1 resize-none overflow-y-auto bg-transparent px-3 text-sm/5 outline-none placeholder:text-muted ${large ? 'py-3' : 'py-2'}`}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={props.onKeyDown}
      />
      {trailing && <div className="flex shrink-0 items-end p-1.5">{trailing}</div>}
    </div>
  )
}
