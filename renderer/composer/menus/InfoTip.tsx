import { Info } from 'lucide-react'
import type { SyntheticEvent } from 'react'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'

const keep = (event: SyntheticEvent) => event.stopPropagation()

/** An info icon with a tooltip, for use inside a row. Clicking it doesn't activate the row. */
export function InfoTip({ text }: { text: string }) {
  return (
    <Tooltip content={text} delay={300} className="max-w-60">
      <span
        role="img"
        tabIndex={-1}
        aria-label={text}
        className="shrink-0 cursor-help text-muted outline-none"
        onPointerDown={keep}
        onPointerUp={keep}
        onClick={keep}
      >
        <Info aria-hidden className="size-3.5" />
      </span>
    </Tooltip>
  )
}
