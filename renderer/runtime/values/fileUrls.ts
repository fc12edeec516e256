import { currentPlatform } from './platform.ts'

/** The address under which a desktop window shows a file of its own machine. */
export function localFileUrl(path: string): string {
  return `quorvane-local://local${urlPath(path)}`
}

export function pathToFileUrl(path: string): string {
  const slashed = path.replaceAll('\\', '/')
  if (!slashed.startsWith('//')) return `file://${urlPath(path)}`
  const [host = '', ...rest] = slashed.slice(2).split('/')
  return rest.length === 0 ? `file://${host}` : `file://${host}/${rest.map(encodeURIComponent).join('/')}`
}

/** Fails on text that is no URL. `platform` is that of the machine the path belongs to. */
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
