import type { ComponentProps } from 'react'

export type RowControlProps = ComponentProps<'button'> & {
  label: string
  /**
   * If not set, the button is hidden until the user hovers over its row or focuses it. On touch screens, rows
   * without a time always show it.
   */
  isAlwaysShown?: boolean
}

/**
 * A small button at the end of a row. Its tooltip is the browser's own, because a list has hundreds of these
 * buttons.
 */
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
