import { stripDriveLetterSlash } from '../../../frame/util/paths.ts'

/**
 * Returns the path for the URL of a local file. Undefined if the URL is invalid. Other text is returned
 * unchanged.
 */
export function fileUrlToPath(text: string): string | undefined {
  if (!/^(?:file|quorvane-local):\/\//i.test(text)) return text
  try {
    // Parse it as HTTP, because browsers disagree about hosts in URLs with unknown schemes.
    const url = new URL(text.replace(/^quorvane-local:/i, 'http:'))
    const path = decodeURIComponent(url.pathname)
    return url.protocol === 'file:' && url.hostname ? `//${url.hostname}${path}` : stripDriveLetterSlash(path)
  } catch {
    return undefined
  }
}
