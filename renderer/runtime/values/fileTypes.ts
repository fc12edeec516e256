/**
 * Classifies files by extension, and by MIME type where the caller knows one. The path helpers
 * reduce a path to a lower-case extension without a dot, which is then looked up in the tables, so
 * table entries must have that form too. Nothing here reads a file's contents.
 */
export const IMAGE_FILE_EXTENSIONS: readonly string[] = 'png jpg jpeg gif webp svg bmp ico avif'.split(' ')

/**
 * `md` and `json` are not listed here, since they have their own types in the map below.
 */
export const TEXT_FILE_EXTENSIONS: readonly string[] = (
  'bash c cc conf cpp cs css csv cxx diff env go graphql h hpp html java js jsx kt log lua markdown mjs ' +
  'patch php ps1 py rb rs scss sh sql svelte swift toml ts tsx txt vue xml yaml yml zsh'
).split(' ')

export const MIME_TYPES_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['svg', 'image/svg+xml'],
  ['bmp', 'image/bmp'],
  ['ico', 'image/x-icon'],
  ['avif', 'image/avif'],
  ['mp3', 'audio/mpeg'],
  ['wav', 'audio/wav'],
  ['m4a', 'audio/mp4'],
  ['ogg', 'audio/ogg'],
  ['oga', 'audio/ogg'],
  ['flac', 'audio/flac'],
  ['aac', 'audio/aac'],
  ['opus', 'audio/opus'],
  ['mp4', 'video/mp4'],
  ['webm', 'video/webm'],
  ['mov', 'video/quicktime'],
  ['ogv', 'video/ogg'],
  ['mkv', 'video/x-matroska'],
  ['pdf', 'application/pdf'],
  ['txt', 'text/plain'],
  ['json', 'application/json'],
  ['md', 'text/markdown'],
])

/**
 * Returns the last segment of a path. Accepts both separators on every platform, since the path may come from
 * another machine.
 */
export function pathBaseName(path: string): string {
  // Without a separator both searches give -1, so the slice starts at 0 and returns the whole
  // path.
  return path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
}

/** Returns the extension in lower case and without the dot, or an empty string. */
export function pathExtension(path: string): string {
  const name = pathBaseName(path)
  const dot = name.lastIndexOf('.')
  // A leading dot counts too, so `.env` has the extension `env`, and a name that ends in a dot has
  // an empty one.
  return dot < 0 ? '' : name.slice(dot + 1).toLowerCase()
}

export function isImageFile(path: string, mimeType?: string): boolean {
  // Either sign is enough: `a.png` is an image even if its MIME type is
  // `application/octet-stream`.
  return mimeType?.startsWith('image/') || IMAGE_FILE_EXTENSIONS.includes(pathExtension(path))
}

export function isPdfFile(path: string, mimeType?: string): boolean {
  return mimeType === 'application/pdf' || pathExtension(path) === 'pdf'
}

/**
 * The map takes precedence over the text list, so `md` gives `text/markdown`, while `rs` falls
 * through to `text/plain`. An unknown extension gives undefined.
 */
export function mimeTypeForPath(path: string): string | undefined {
  const extension = pathExtension(path)
  return (
    MIME_TYPES_BY_EXTENSION.get(extension) ??
    (TEXT_FILE_EXTENSIONS.includes(extension) ? 'text/plain' : undefined)
  )
}
