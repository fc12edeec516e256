import type { ReactNode } from 'react'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { keepFocusInPlace } from '../../../frame/util/keepFocusInPlace.ts'
import { FLOATING_BUBBLE_ACTIVE_CLASS, FLOATING_PILL_CLASS } from '../../../shell/chrome/floatingGlass.ts'

export type ThreadDockBubbleButtonProps = {
  dataAttr?: `data-${string}`
  dataValue?: string
  label: string
  /** Accessible name of the button while it isn't active. */
  showLabel?: string | undefined
  tooltip?: string
  active?: boolean
  icon?: ReactNode
  onPress?: () => void
  children?: ReactNode
}

/** A pill above the composer that shows a count, and opens the view with the details. */
export function ThreadDockBubbleButton(props: ThreadDockBubbleButtonProps) {
  const { dataAttr = 'data-dock-bubble', dataValue, label, showLabel, tooltip, active = false } = props
  return (
    <Tooltip content={tooltip ? `${label} · ${tooltip}` : label} delay={0} className="max-w-md">
      <button
        type="button"
        {...{ [dataAttr]: dataValue }}
        data-keep-clear-of-toasts
        data-opens-beside
        aria-pressed={active}
        className={`tabular-nums [&_.lucide]:size-3.5 ${FLOATING_PILL_CLASS} ${active ? FLOATING_BUBBLE_ACTIVE_CLASS : ''}`}
        onMouseDown={keepFocusInPlace}
        // Handle the click in the capture phase. The press also focuses the pane, which may make this button
        // active before the click bubbles, so that it would close the panel instead of opening it.
        onClickCapture={props.onPress}
      >
        {props.icon}
        <span className="sr-only">
          {active ? t('Hide {label}', { label }) : (showLabel ?? t('Show {label}', { label }))}
        </span>
        {props.children}
      </button>
    </Tooltip>
  )
}
