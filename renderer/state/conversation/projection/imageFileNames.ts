/*
 * Works out a MIME type, an extension and a file name for a picture from its URL and a caption
 * alone, without loading it. A data URL's header decides the type, otherwise the extension in the
 * path does. The extension then follows from the type, and the name from the end of the path, or
 * from the caption where the URL yields none.
 */
import { pathBaseName, pathExtension } from '../../../runtime/values/fileTypes.ts'

const extensionByMime: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'image/avif': 'avif',
}
/**
 * Inverts the table above, so a new type needs an entry only there. `jpeg` is added by hand
 * because the inversion yields just `jpg`.
 */
const mimeByExtension: Readonly<Record<string, string>> = {
  ...Object.fromEntries(Object.entries(extensionByMime).map(([mime, extension]) => [extension, mime])),
  jpeg: 'image/jpeg',
}

export function imageExtension(mime: string): string {
  return extensionByMime[mime] ?? 'png'
}

/** Returns a file name made from the caption, for a picture that has no name. */
export function generatedImageFileName(caption: string, extension: string): string {
  // "My Cat!" becomes `my-cat`. A caption without ASCII letters or digits leaves nothing, and the
  // fixed name is used.
  const slug = caption
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 48)
  return `${slug || 'generated-image'}.${extension}`
}

/** Returns the type and file name for saving the picture at a URL. */
export function imageFileInfo(
  url: string,
  fallbackName = '',
): { mime: string; extension: string; fileName: string } {
  const pathPart = url.split(/[?#]/, 1)[0]!
  const fromPath = knownExtension(pathPart)
  const mime = dataUrlMime(url) ?? (fromPath && mimeByExtension[fromPath]) ?? 'image/*'
  const extension = extensionByMime[mime] ?? fromPath ?? 'png'
  return {
    mime,
    extension,
    fileName: safeFileName(url, pathPart, extension) ?? generatedImageFileName(fallbackName, extension),
  }
}

function dataUrlMime(url: string): string | undefined {
  return /^data:(image\/[^;,]+)/i.exec(url)?.[1]?.toLowerCase()
}

function knownExtension(path: string): string | undefined {
  const extension = pathExtension(path)
  // An own-property check, because a plain lookup would also find inherited names such as
  // `constructor`.
  if (!Object.hasOwn(mimeByExtension, extension)) return undefined
  return extension === 'jpeg' ? 'jpg' : extension
}

function safeFileName(url: string, pathPart: string, extension: string): string | undefined {
  if (/^(?:data|blob):/i.test(url)) return undefined
  const name = pathBaseName(decodeOrKeep(pathPart)).trim()
  if (name === '') return undefined
  const safe = name.replace(/[\0-\x1f<>:"/\\|?*]/g, '-')
  return safe.includes('.') ? safe : `${safe}.${extension}`
}

function decodeOrKeep(text: string): string {
  try {
    // Throws on a malformed escape, as in `100%.png`; such a name is used undecoded.
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
