/** An absolute URL taken apart, or nothing for text that is none. */
export function parseUrl(value: string): URL | undefined {
  return URL.canParse(value) ? new URL(value) : undefined
}

export function parseHttpUrl(value: string): URL | undefined {
  const url = parseUrl(value)
  return url?.protocol === 'http:' || url?.protocol === 'https:' ? url : undefined
}
