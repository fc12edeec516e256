import { currentPlatform } from './platform.ts'

/** Returns the URL under which a desktop window can load a file of its own machine. */
export function localFileUrl(path: string): string {
  return `quorvane-local://local${urlPath(path)}`
}

/**
 * Returns the path that a file URL contains. Throws if the text isn't a URL. `platform` is that of the
 * machine the path belongs to.
 */
export function decodeFileUrlPath(url: string, platform: string | undefined = currentPlatform()): string {
  const path = decodeURIComponent(new URL(url).pathname)
  return platform === 'win32' && /^\/[a-z]:/i.test(path) ? path.slice(1) : path
}

function urlPath(path: string): string {
  const slashed = path.replaceAll('\\', '/')
  return (slashed.startsWith('/') ? slashed : `/${slashed}`)
    .split('/')
    .map((segment, index) =>
      index === 1 && /^[a-z]:$/i.test(segment) ? segment : encodeURIComponent(segment),
    )
    .join('/')
}
