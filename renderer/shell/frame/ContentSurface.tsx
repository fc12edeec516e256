import type { ComponentProps } from 'react'

const CLASSES = { panel: 'content-surface', row: 'content-surface-row', group: 'content-surface-group' }

/** What stands out on the content's background: a panel, one row, or rows with lines between them. */
export function ContentSurface({
  variant = 'panel',
  className,
  ...props
}: ComponentProps<'div'> & { variant?: keyof typeof CLASSES }) {
  return <div {...props} className={className ? `${CLASSES[variant]} ${className}` : CLASSES[variant]} />
}
