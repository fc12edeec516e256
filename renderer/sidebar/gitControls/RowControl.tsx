/*
 * Renders a span that acts as a button inside a row, with a tooltip that defaults to its label. A
 * span has no button behaviour of its own, so the role, tab stop and key handling are added here,
 * after the caller's props so that those can't override them.
 */
import type { ComponentProps, ReactNode } from 'react'
import { handleActivationKey } from '../../frame/controls/handleActivationKey.ts'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'

type Props = Omit<ComponentProps<'span'>, 'onClick' | 'onKeyDown'> & {
  label: string
  tooltip?: ReactNode
  onPress: () => void
}

/** A small control at the end of a row. Pressing it leaves the row alone. */
export function RowControl({ label, tooltip = label, onPress, className = '', ...props }: Props) {
  return (
    <Tooltip content={tooltip} placement="right" delay={300}>
      <span
        {...props}
        role="button"
        tabIndex={0}
        aria-label={label}
        className={`inline-flex h-5 min-w-5 shrink-0 items-center justify-center gap-1 rounded-sm px-0.5 text-[0.6875rem] tabular-nums outline-none hover:bg-row-active focus-visible:ring-2 focus-visible:ring-focus ${className}`}
        onClick={(event) => {
          // Otherwise the click would bubble up and also press the row.
          event.stopPropagation()
          onPress()
        }}
        onKeyDown={(event) => handleActivationKey(event, onPress, { stopPropagation: true })}
      />
    </Tooltip>
  )
}
