const MAX_THUMBNAIL_PX = 1024

/**
 * Returns the address of a smaller version of a local picture, which the desktop shell creates. Undefined for
 * other addresses.
 */
export function withThumbnailSize(url: string, sizePx: number): string | undefined {
  if (!/^(?:quorvane|embervale)-local:\/\//.test(url) || !(sizePx > 0)) return undefined
  return `${url}${url.includes('?') ? '&' : '?'}thumb=${Math.min(Math.ceil(sizePx), MAX_THUMBNAIL_PX)}`
}
