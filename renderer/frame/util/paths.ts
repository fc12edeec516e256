import { mimeTypeForPath, pathBaseName, pathExtension } from '../../runtime/values/fileTypes.ts'

/* Paths come from machines of any system, so both separators count everywhere. */

export const pathBasename = pathBaseName

export function splitDirAndBasename(path: string): { dirWithSlash: string; basename: string } {
  const basename = pathBasename(path)
  return { dirWithSlash: path.slice(0, path.length - basename.length), basename }
}

/** Turns a drive path in the form of a URL, "/C:/x", into a plain one. */
export const stripDriveLetterSlash = (path: string): string => path.replace(/^\/(?=[A-Za-z]:[/\\])/, '')

export const isAbsolutePath = (path: string): boolean => /^(?:\/|\\\\|[A-Za-z]:[/\\])/.test(path)

export const isMarkdownPath = (path: string): boolean => ['md', 'mdx'].includes(pathExtension(path))

export const isSvgPath = (path: string): boolean => pathExtension(path) === 'svg'

export interface MediaKind {
  kind: 'image' | 'audio' | 'video'
  mime: string
}

/** SVG files are text to read and edit, not pictures. */
export function mediaKindForPath(path: string): MediaKind | null {
  const mime = mimeTypeForPath(path)
  const kind = mime?.split('/', 1)[0]
  if (!mime || (kind !== 'image' && kind !== 'audio' && kind !== 'video')) return null
  return kind === 'image' && isSvgPath(path) ? null : { kind, mime }
}
