/**
 * Browsers don't separate cookies by port, so they also send those of every other local app. A few large ones
 * would exceed Node's default limit of 16 KB, and every request would be refused.
 */
export const MAX_HEADER_SIZE = 256 * 1024
