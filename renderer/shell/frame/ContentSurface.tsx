import type { ComponentProps } from 'react'

const CLASSES = { panel: 'content-surface', row: 'content-surface-row', group: 'content-surface-group' }

/** An element that stands out from the content's background: a panel, a row, or rows with separators. */
export function ContentSurface({
  variant = 'panel',
  className,
  ...props
}: ComponentProps<'div'> & { variant?: keyof typeof CLASSES }) {
  return <div {...props} className={className ? `${CLASSES[variant]} ${className}` : CLASSES[variant]} />
}
