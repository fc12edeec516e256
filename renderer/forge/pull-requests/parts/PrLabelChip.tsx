import type { CSSProperties } from 'react'
import type { PrLabel } from '../../../contracts/records/git/pullRequest.ts'

const SIZES = { xs: 'px-1.5 text-2xs', sm: 'px-2 text-xs' }

/**
 * A label, tinted with its own colour. Only a tint, so that any colour is readable in light and dark themes.
 */
export function PrLabelChip({
  label: { name, color, description },
  size = 'sm',
}: {
  label: PrLabel
  size?: keyof typeof SIZES
}) {
  const hex = color && /^[0-9a-f]{6}$/i.test(color) ? `#${color}` : undefined
  const tint = hex && ({ '--label': hex } as CSSProperties)
  return (
    <span
      title={description || name}
      style={tint || undefined}
      className={`inline-flex min-w-0 items-center gap-1 rounded-full leading-5 ${SIZES[size]} ${hex ? 'bg-[color-mix(in_oklab,var(--label)_16%,transparent)]' : 'bg-default text-muted'}`}
    >
      {hex && <span aria-hidden className="size-1.5 shrink-0 rounded-full bg-(--label)" />}
      <span className="truncate">{name}</span>
    </span>
  )
}
