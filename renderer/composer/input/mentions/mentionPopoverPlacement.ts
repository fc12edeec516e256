export type MentionPopoverPlacement = {
  left: number
  top: number
  placement: 'above' | 'below'
  maxHeight: number
}

const MARGIN = 8
const GAP = 6

/**
 * Places the popover above or below the typed text. `top` is the edge of the popover that is next to the
 * text.
 */
export function mentionPopoverPlacement(
  trigger: { left: number; top: number; bottom: number },
  viewport: { width: number; height: number },
): MentionPopoverPlacement {
  const width = Math.min(480, viewport.width - 2 * MARGIN)
  const above = trigger.top - MARGIN
  const below = viewport.height - trigger.bottom - MARGIN
  const isAbove = above >= 160 || above >= below
  return {
    left: Math.max(MARGIN, Math.min(trigger.left, viewport.width - width - MARGIN)),
    top: isAbove ? trigger.top - GAP : trigger.bottom + GAP,
    placement: isAbove ? 'above' : 'below',
    maxHeight: Math.max(48, Math.min(320, isAbove ? above : below)),
  }
}
