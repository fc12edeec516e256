import { mimeTypeForPath, pathBaseName, pathExtension } from '../../runtime/values/fileTypes.ts'

/* Paths come from machines of any system, so slashes and backslashes are always accepted as separators. */

export const pathBasename = pathBaseName

export function splitDirAndBasename(path: string): { dirWithSlash: string; basename: string } {
  const basename = pathBasename(path)
  return { dirWithSlash: path.slice(0, path.length - basename.length), basename }
}

/** Removes the slash before a drive letter, as in a URL: "/C:/x". */
export const stripDriveLetterSlash = (path: string): string => path.replace(/^\/(?=[A-Za-z]:[/\\])/, '')

export const isAbsolutePath = (path: string): boolean => /^(?:\/|\\\\|[A-Za-z]:[/\\])/.test(path)

export const isMarkdownPath = (path: string): boolean => ['md', 'mdx'].includes(pathExtension(path))

export const isSvgPath = (path: string): boolean => pathExtension(path) === 'svg'

export interface MediaKind {
  kind: 'image' | 'audio' | 'video'
  mime: string
}

/** Returns null for SVG files, because users read and edit them as text. */
export function mediaKindForPath(path: string): MediaKind | null {
  const mime = mimeTypeForPath(path)
  const kind = mime?.split('/', 1)[0]
  if (!mime || (kind !== 'image' && kind !== 'audio' && kind !== 'video')) return null
  return kind === 'image' && isSvgPath(path) ? null : { kind, mime }
}
