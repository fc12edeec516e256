/*
 * Classes for small controls that float over the content, which is visible through them. Styled in
 * `theme/shell.css`.
 */

export const FLOATING_CHROME_CLASS = 'quorvane-floating-chrome'
const BUBBLE = `${FLOATING_CHROME_CLASS} quorvane-floating-chrome--bubble inline-flex h-7 shrink-0 items-center rounded-full`
export const FLOATING_PILL_CLASS = `${BUBBLE} gap-1.5 px-2.5 text-xs`
export const FLOATING_ROUND_BUTTON_CLASS = `${BUBBLE} w-7 justify-center`
export const FLOATING_BUBBLE_ACTIVE_CLASS =
  'quorvane-floating-chrome--active quorvane-floating-chrome--bubble-active'
