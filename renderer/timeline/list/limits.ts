/** The maximum width of a row in a conversation, in pixels. */
export const CONVERSATION_WIDTH = 920
export const ROW_INSET = 16
/** The space below a row's content. */
export const ROW_GAP = 8

/**
 * Not a whole number, so that it never equals a measured height. The list only reports heights that differ
 * from this estimate.
 */
export const ESTIMATED_ROW_HEIGHT = 72.5
export const ROWS_WITHOUT_GUESS = 10
export const CONTENT_BOTTOM_PADDING = 16
export const DRAW_DISTANCE = 600
export const TOUCH_DRAW_DISTANCE = 800
export const TOUCH_SETTLE_MS = 150
/** How near to the start the user must scroll before older history is loaded, in viewport heights. */
export const START_REACHED_THRESHOLD = 0.5

export const PROMPT_ANCHOR_OFFSET = 16
export const PROMPT_SCROLL_MS = 300

export const MAX_CACHED_ROWS = 1024
