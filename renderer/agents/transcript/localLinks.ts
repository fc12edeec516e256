/*
 * Builds and reads URLs that carry a local path through Markdown, and tells local or downloadable
 * targets from others. Building writes the `v2/` form, with a percent-encoded path and the line
 * numbers in the query. Parsing is strict about that form, but also reads older ones, in which
 * line numbers follow the path after a colon.
 */
import { mediaKindForPath, pathBasename } from '../../frame/util/paths.ts'
import { fileUrlToPath } from '../../state/conversation/projection/fileUrlToPath.ts'

/*
 * Encodes the paths of local files and folders as web URLs, because Markdown renderers and sanitizers leave
 * web URLs unchanged.
 */

export type LocalLinkTarget =
  | { kind: 'file'; path: string; line?: number; endLine?: number }
  | { kind: 'folder'; path: string }

// Domains under "invalid" never resolve. If our handlers miss a link, no server learns the path.
export const LOCAL_FILE_LINK_BASE = 'https://quorvane.invalid/path/'
export const LOCAL_FOLDER_LINK_BASE = 'https://quorvane.invalid/folder/'

const PREFIXES = [
  [LOCAL_FILE_LINK_BASE, 'file'],
  [LOCAL_FOLDER_LINK_BASE, 'folder'],
  ['quorvane:path:', 'file'],
  ['quorvane:folder:', 'folder'],
] as const

/** Throws if the path contains half of a surrogate pair. */
export function buildLocalLinkUrl(target: LocalLinkTarget): string {
  // Slashes are encoded too, and so are `?` and `#`, so a file name can't be mistaken for the
  // start of the query.
  const path = `v2/${encodeLocalLinkPath(target.path)}`
  if (target.kind === 'folder') return LOCAL_FOLDER_LINK_BASE + path
  if (target.line === undefined) return LOCAL_FILE_LINK_BASE + path
  const end = target.endLine === undefined ? '' : `&endLine=${target.endLine}`
  return `${LOCAL_FILE_LINK_BASE}${path}?line=${target.line}${end}`
}

export function parseLocalLinkUrl(url: string): LocalLinkTarget | undefined {
  const [prefix, kind] = PREFIXES.find(([start]) => url.startsWith(start)) ?? []
  if (!prefix || !kind) return undefined
  const rest = url.slice(prefix.length)
  if (rest.startsWith('v2/')) return parseCurrentForm(kind, rest.slice('v2/'.length))
  // Another version, such as `v3/a`, is rejected here. Otherwise it would be read below as a path
  // in the older form.
  if (/^v\d+[/?]/.test(rest)) return undefined

  // A stray percent sign, as in `50%.txt`, makes decoding fail. The text is then taken literally.
  const text = decode(rest) ?? rest
  if (!text) return undefined
  const [, path, line, endLine] = /^(.+):(\d+)(?:-(\d+))?$/.exec(text) ?? []
  if (kind === 'folder' || !path) return { kind, path: text }
  return { kind, path, line: Number(line), ...(endLine && { endLine: Number(endLine) }) }
}

export function isLocalPathHref(href: string): boolean {
  if (!href || hasControlCharacter(href)) return false
  // Without a scheme, an href counts as a path. A drive letter looks like a scheme, so the next
  // line has to admit `C:/x`.
  if (!/^[a-z][a-z\d+.-]*:/i.test(href)) return true
  return /^(?:[a-z]:[/\\]|file:\/\/|quorvane-local:\/\/local(?:[/?#]|$))/i.test(href)
}

export const localPathFromHref = (href: string): string | undefined =>
  isLocalPathHref(href) ? fileUrlToPath(href) : undefined

const DOWNLOADED_TYPES = ['application/octet-stream', 'application/pdf']
/**
 * The leading dot demands a character before the extension, so a file named just `.zip` doesn't
 * match.
 */
const DOWNLOADED_NAME =
  /.\.(?:zip|tar|t?gz|bz2|xz|7z|rar|pdf|docx?|od[tps]|rtf|pptx?|xlsx?|[ct]sv|epub|txt|apk|aab|ipa|dmg|pkg|exe|msi|deb|rpm)$/i

export function isDownloadableAttachment(path: string, mimeType = ''): boolean {
  return DOWNLOADED_TYPES.includes(mimeType) || DOWNLOADED_NAME.test(pathBasename(path))
}

/** Whether the editor can't show the file. It only supports text, PDF and media. */
export function isOnlyDownloadable(path: string, mimeType?: string): boolean {
  return (
    isDownloadableAttachment(path, mimeType) &&
    !/\.(?:txt|[ct]sv|pdf)$/i.test(path) &&
    !mediaKindForPath(path)
  )
}

export function isDownloadableLocalHref(href: string, mimeType?: string): boolean {
  const path = localPathFromHref(href)
  return path !== undefined && isDownloadableAttachment(path, mimeType)
}

export function localLinkLabel(href: string, label?: string): string {
  const path = localPathFromHref(href) ?? href
  return label?.trim() || pathBasename(path) || path
}

// oxlint-disable-next-line no-control-regex -- matches control characters on purpose
export const hasControlCharacter = (text: string): boolean => /[\u0000-\u001f\u007f]/.test(text)

/** Encodes a path for a URL, including the characters that have a meaning in Markdown links. */
function encodeLocalLinkPath(path: string): string {
  // `encodeURIComponent` leaves these five characters alone, but a bare `)` could end the link in
  // Markdown. It becomes `%29`.
  return encodeURIComponent(path).replace(
    /[!'()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  )
}

function parseCurrentForm(kind: LocalLinkTarget['kind'], rest: string): LocalLinkTarget | undefined {
  // A `#` after the path prevents a match. The empty default for `encoded` then leads to undefined
  // below.
  const [, encoded = '', query] = /^([^?#]+)(?:\?(.*))?$/.exec(rest) ?? []
  const path = decode(encoded)
  if (!path) return undefined
  if (query === undefined) return { kind, path }
  if (kind === 'folder') return undefined

  const lines: { line?: number; endLine?: number } = {}
  for (const pair of query.split('&')) {
    const [name, value = '', extra] = pair.split('=').map(decode)
    if ((name !== 'line' && name !== 'endLine') || name in lines || extra !== undefined) return undefined
    // `Number` would turn `1e3` into 1000 and an empty value into 0, so the digits are checked
    // first.
    if (!/^\d+$/.test(value) || !Number.isSafeInteger(Number(value))) return undefined
    lines[name] = Number(value)
  }
  // An end without a start is malformed, so `endLine=2` alone is rejected.
  return lines.line === undefined ? undefined : { kind, path, ...lines }
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}
