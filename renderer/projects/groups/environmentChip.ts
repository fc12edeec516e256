/** The shared style of the chips that show where a draft will run. */
export const ENVIRONMENT_CHIP =
  'inline-flex h-control max-w-64 min-w-0 items-center gap-1.5 rounded-md px-2 text-sm text-muted'
export const INTERACTIVE_ENVIRONMENT_CHIP = `${ENVIRONMENT_CHIP} ring-focus outline-none data-disabled:opacity-45 data-focus-visible:ring-2 data-hovered:bg-default-soft data-hovered:text-foreground`
export const ENVIRONMENT_CHIP_ICON = 'size-3.5 shrink-0'
