import { isWindowsPlatform } from '../../runtime/bridge.ts'

/* What the headers, columns and lists of all panels and overlays have in common. */

export const PANEL_HEADER_BAR_CLASS =
  '@container flex h-row shrink-0 items-center gap-1 border-b border-border px-2'
export const HEADER_TRIGGER_CLASS =
  'flex min-w-0 items-center gap-1 rounded-sm text-xs text-muted outline-focus hover:text-foreground focus-visible:outline-2'
const ICON_BUTTON =
  'inline-flex size-(--control-height-sm) shrink-0 items-center justify-center rounded-md outline-focus transition-colors focus-visible:outline-2 disabled:opacity-45 [&_svg]:size-3.5'
export const HEADER_ICON_BUTTON_CLASS = `${ICON_BUTTON} text-muted hover:bg-default-soft hover:text-foreground`

export const headerIconButtonClass = (isActive: boolean): string =>
  isActive ? `${ICON_BUTTON} bg-default-soft-hover text-foreground` : HEADER_ICON_BUTTON_CLASS

export const OVERLAY_SURFACE_CLASS = 'quorvane-overlay-surface bg-content'
const COLUMN = 'flex h-full min-h-0 min-w-0 flex-col'
export const OVERLAY_PAGE_COLUMN_CLASS = `${COLUMN} px-2`

export const overlayColumnClass = (variant: 'overlay' | 'panel' = 'overlay'): string =>
  variant === 'panel' ? COLUMN : OVERLAY_PAGE_COLUMN_CLASS

/** `margin` pulls the scrollbar out into the padding of the column around. */
export function scrollColumnClass(scrollbar: 'inside' | 'margin' = 'inside'): string {
  // The scrollbars of Windows bring a gap of their own.
  const gap = isWindowsPlatform() ? '' : 'pr-0.5'
  return `min-h-0 flex-1 overflow-x-hidden overflow-y-auto [scrollbar-gutter:stable] ${gap} ${scrollbar === 'margin' ? '-mr-2' : ''}`
}

export const scrollListClass = (scrollbar?: 'inside' | 'margin'): string =>
  `${scrollColumnClass(scrollbar)} space-y-px`

export const FOOTER_SECTION_CLASS = 'flex shrink-0 flex-col gap-px border-t border-border py-1'
export const SECTION_HEADER_ROW_CLASS = 'flex h-row shrink-0 items-center gap-1 px-2'
export const SECTION_HEADER_LABEL_CLASS = 'min-w-0 flex-1 truncate text-xs font-medium text-muted'
