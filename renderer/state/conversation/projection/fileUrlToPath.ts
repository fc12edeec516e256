import { stripDriveLetterSlash } from '../../../frame/util/paths.ts'

/** The path behind the address of a local file; nothing for one that can't be read. Other texts are left alone. */
export function fileUrlToPath(text: string): string | undefined {
  if (!/^(?:file|quorvane-local):\/\//i.test(text)) return text
  try {
    // Browsers disagree about hosts in addresses of schemes they don't know.
    const url = new URL(text.replace(/^quorvane-local:/i, 'http:'))
    const path = decodeURIComponent(url.pathname)
    return url.protocol === 'file:' && url.hostname ? `//${url.hostname}${path}` : stripDriveLetterSlash(path)
  } catch {
    return undefined
  }
}
