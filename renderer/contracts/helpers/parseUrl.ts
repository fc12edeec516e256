/** Returns undefined if the text isn't an absolute URL. */
export function parseUrl(value: string): URL | undefined {
  return URL.canParse(value) ? new URL(value) : undefined
}

export function parseHttpUrl(value: string): URL | undefined {
  const url = parseUrl(value)
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url : undefined
}
