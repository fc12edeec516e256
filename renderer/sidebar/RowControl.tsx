import type { ComponentProps } from 'react'

export type RowControlProps = ComponentProps<'button'> & {
  label: string
  /** Else only while its row is pointed at or has the focus. */
  isAlwaysShown?: boolean
}

/** A small button at the end of a row. A list has hundreds, so their tooltips are the browser's own. */
export function RowControl({ label, isAlwaysShown, className = '', ...props }: RowControlProps) {
  const reveal = isAlwaysShown ? '' : 'sidebar-row__on-hover'
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      data-own-press=""
      className={`sidebar-row__control ${reveal} ${className}`}
      {...props}
    />
  )
}
