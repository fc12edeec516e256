import { Check, Minus } from 'lucide-react'
import { msg, t } from '../../frame/text/t.ts'

export type SelectionState = 'all' | 'some' | 'none'

const LOOKS = {
  all: 'border-accent bg-accent text-accent-foreground',
  some: 'border-accent bg-accent-soft text-accent',
  none: 'border-muted/60 group-hover:border-muted',
}

/**
 * Draws a checkbox. The surrounding row reports the state to screen readers. It needs the class `group`, so
 * that the box changes when the user points at the row.
 */
export function TriStateCheck({ state, size = 'md' }: { state: SelectionState; size?: 'sm' | 'md' }) {
  const Mark = state === 'all' ? Check : Minus
  return (
    <span
      aria-hidden
      className={`grid shrink-0 place-items-center rounded-sm border ${size === 'md' ? 'size-3.5' : 'size-3'} ${LOOKS[state]}`}
    >
      {state !== 'none' && <Mark className={`stroke-3! ${size === 'md' ? 'size-2.5!' : 'size-2!'}`} />}
    </span>
  )
}

const STATE_WORDS = { all: msg('all selected'), some: msg('some selected'), none: msg('none selected') }

export function SelectionStateLabel({ state }: { state: SelectionState }) {
  return <span className="sr-only">({t(STATE_WORDS[state])})</span>
}
