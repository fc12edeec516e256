const MAX_THUMBNAIL_PX = 1024

/** The address under which the host scales a local picture itself. None for any other address. */
export function withThumbnailSize(url: string, sizePx: number): string | undefined {
  if (!/^(?:quorvane|embervale)-local:\/\//.test(url) || !(sizePx > 0)) return undefined
  return `${url}${url.includes('?') ? '&' : '?'}thumb=${Math.min(Math.ceil(sizePx), MAX_THUMBNAIL_PX)}`
}
