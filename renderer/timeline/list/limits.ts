/** The widest that a row gets, and what it keeps free on each side, in pixels. */
export const CONVERSATION_WIDTH = 920
export const ROW_INSET = 16
/** What a row adds below its content. */
export const ROW_GAP = 8

/** No row is measured at half a pixel, so none is taken for as high as this. */
export const ESTIMATED_ROW_HEIGHT = 72.5
export const ROWS_WITHOUT_GUESS = 10
export const CONTENT_BOTTOM_PADDING = 16
export const DRAW_DISTANCE = 600
export const TOUCH_DRAW_DISTANCE = 800
export const TOUCH_SETTLE_MS = 150
/** In heights of the viewport. */
export const START_REACHED_THRESHOLD = 0.5

export const PROMPT_ANCHOR_OFFSET = 16
export const PROMPT_SCROLL_MS = 300

export const MAX_CACHED_ROWS = 1024
