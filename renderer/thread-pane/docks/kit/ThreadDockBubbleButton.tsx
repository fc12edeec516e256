import type { ReactNode } from 'react'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { keepFocusInPlace } from '../../../frame/util/keepFocusInPlace.ts'
import { FLOATING_BUBBLE_ACTIVE_CLASS, FLOATING_PILL_CLASS } from '../../../shell/chrome/floatingGlass.ts'

export type ThreadDockBubbleButtonProps = {
  dataAttr?: `data-${string}`
  dataValue?: string
  label: string
  /** Names the button while it is not active. */
  showLabel?: string | undefined
  tooltip?: string
  active?: boolean
  icon?: ReactNode
  onPress?: () => void
  children?: ReactNode
}

/** A pill above the composer that counts something and opens the place where it is shown. */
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
        // The press gives its pane the focus, and the pill may be drawn as active before the click comes back up.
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
