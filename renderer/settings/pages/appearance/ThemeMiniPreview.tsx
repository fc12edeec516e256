/*
 * Colors its shapes through CSS variables that are set inline on the outermost element, so several
 * themes can be previewed side by side. It consists of spans because it is also placed inside
 * buttons, where HTML doesn't allow block elements such as div.
 */
import type { CSSProperties } from 'react'
import type { ThemeVariables } from '../../../theme/deriveThemePalette.ts'

/** Draws a small sketch of a window. The theme's variables apply only inside it. */
export function ThemeMiniPreview({
  vars,
  size = 'small',
}: {
  /**
   * With undefined no variables are set, and the sketch inherits those of the page around it.
   */
  vars: ThemeVariables | undefined
  /**
   * The card takes the full width of its container and gains a second text line; the small size is
   * fixed.
   */
  size?: 'small' | 'card'
}) {
  const isCard = size === 'card'
  const column = `flex flex-col justify-center ${isCard ? 'gap-1.5 p-2' : 'gap-1 p-1'}`
  const bar = `rounded-full ${isCard ? 'h-1' : 'h-0.5'}`
  return (
    <span
      aria-hidden
      style={vars as CSSProperties}
      className={`flex shrink-0 overflow-hidden rounded-sm border border-(--border) ${isCard ? 'h-16 w-full' : 'h-8 w-14'}`}
    >
      <span className={`${column} w-1/3 border-e border-(--border) bg-(--sidebar-panel-background)`}>
        <span className={`${bar} bg-(--muted)`} />
        <span className={`${bar} w-2/3 bg-(--muted)`} />
      </span>
      <span className={`${column} flex-1 bg-(--content-background)`}>
        <span className={`${bar} w-3/4 bg-(--foreground)`} />
        {isCard && <span className={`${bar} w-1/2 bg-(--muted)`} />}
        <span className={`rounded-xs bg-(--accent) ${isCard ? 'h-2.5 w-1/4' : 'h-1 w-1/2'}`} />
      </span>
    </span>
  )
}
