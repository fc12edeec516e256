/*
 * Renders a radio button as a bordered card with a title, optional details and an optional footer;
 * the caller holds the selection.
 */
import { type ReactNode, useId } from 'react'

type Props = {
  name: string
  value: string
  checked: boolean
  disabled?: boolean
  title: ReactNode
  onChange: () => void
  /** Rendered under the title. */
  children?: ReactNode
  /** Other controls, rendered outside the label so that pressing them doesn't select the card. */
  footer?: ReactNode
}

/**
 * `input` collects the remaining props, which go to the radio button unchanged. The label also
 * wraps `children`, so `aria-labelledby` limits the button's accessible name to the title. Cards
 * of one choice need the same `name`, or the browser won't treat them as a group.
 */
export function RadioCard({ title, children, footer, ...input }: Props) {
  const titleId = useId()
  return (
    <div className={`min-w-0 rounded-md border ${input.checked ? 'border-accent' : 'border-border'}`}>
      <label className={`flex gap-2 px-3 py-2 ${input.disabled ? 'cursor-not-allowed' : 'cursor-pointer'}`}>
        <input
          type="radio"
          aria-labelledby={titleId}
          className="mt-0.5 size-3.5 shrink-0 accent-accent outline-focus"
          {...input}
        />
        <span className="flex min-w-0 flex-col text-xs text-muted">
          <span
            id={titleId}
            className={`flex items-center gap-2 text-sm font-medium ${input.disabled ? '' : 'text-foreground'}`}
          >
            {title}
          </span>
          {children}
        </span>
      </label>
      {footer && <div className="space-y-3 border-t border-separator p-3">{footer}</div>}
    </div>
  )
}
