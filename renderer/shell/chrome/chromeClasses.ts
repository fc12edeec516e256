import { devicePlatform } from '../../runtime/bridge.ts'

/* Shared classes of the headers, columns and lists in panels and overlays. */

const ICON_BUTTON =
  'inline-flex size-(--control-height-sm) shrink-0 items-center justify-center rounded-md outline-focus transition-colors focus-visible:outline-2 disabled:opacity-45 [&_svg]:size-3.5'
export const HEADER_ICON_BUTTON_CLASS = `${ICON_BUTTON} text-muted hover:bg-default-soft hover:text-foreground`

export const headerIconButtonClass = (isActive: boolean): string =>
  isActive ? `${ICON_BUTTON} bg-default-soft-hover text-foreground` : HEADER_ICON_BUTTON_CLASS

export const OVERLAY_PAGE_COLUMN_CLASS = 'flex h-full min-h-0 min-w-0 flex-col px-2'

/** Classes of a scrolling column. `margin` moves the scrollbar into the padding around the column. */
export function scrollColumnClass(scrollbar: 'inside' | 'margin' = 'inside'): string {
  // Scrollbars on Windows already include a gap, so add none.
  const gap = devicePlatform() === 'win32' ? '' : 'pr-0.5'
  // A negative margin as wide as a scrollbar. Touch screens need none, because their scrollbars take no
  // space.
  const place = scrollbar === 'margin' ? 'pointer-fine:-mr-2.5' : gap
  return `min-h-0 flex-1 overflow-x-hidden overflow-y-auto [scrollbar-gutter:stable] ${place}`
}

export const FOOTER_SECTION_CLASS = 'flex shrink-0 flex-col gap-px border-t border-border py-1'
export const SECTION_HEADER_LABEL_CLASS = 'min-w-0 flex-1 truncate text-xs font-medium text-muted'
