/**
 * Replaces `&` first, because otherwise the `&` of an added `&lt;` would be escaped again.
 */
export const escapeHtml = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
