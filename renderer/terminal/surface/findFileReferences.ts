import type { ProjectLocation } from '../../contracts/records/projects/location.ts'

export type FileReference = { start: number; text: string; path: string; line: number; column?: number }

const TOKEN = /[\w@./\\:~-]+/g
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u
const NUMBER = String.raw`([1-9]\d{0,5})(?!\d)`
const REFERENCE = new RegExp(`^(.+?):${NUMBER}(?::${NUMBER})?(?:-\\d+)?$`)
/**
 * Matches the line and column after a file's name. A single number in brackets only counts if a colon
 * follows, as in "a.ts(12):", because `res.status(404)` is code.
 */
const PLACE_BEHIND = new RegExp(
  String.raw`^(?:\(${NUMBER}(?:,${NUMBER}(?:,\d+)*\)|\)(?=:))|(?:#L|["']?[,:]?(?: on)? line )${NUMBER})`,
)
const DRIVE = /^[a-z]:\//i

/**
 * Finds references such as "src/a.ts:12:5", "src/a.ts(12,5)" and `"a.py", line 12`. Returns paths relative to
 * the folder, and skips files outside it.
 */
export function findFileReferences(text: string, folder: ProjectLocation): FileReference[] {
  return [...text.matchAll(TOKEN)].flatMap(({ 0: token, index: start }) => {
    if (LETTER_OR_DIGIT.test(`${text[start - 1] ?? ''}${text[start + token.length] ?? ''}`)) return []
    const name = token.replace(/[:.]+$/, '')
    const [shown, written = '', line, column] =
      REFERENCE.exec(name) ?? readPlaceBehind(name, text.slice(start + name.length)) ?? []
    const path = shown && pathInFolder(written, folder)
    return path
      ? [{ start, text: shown, path, line: Number(line), ...(column && { column: Number(column) }) }]
      : []
  })
}

/**
 * Reads the line and column after a file's name. Some compilers put them in brackets, and some interpreters
 * write them in words.
 */
function readPlaceBehind(name: string, rest: string): (string | undefined)[] | undefined {
  const [place, line, column, lineAlone] = PLACE_BEHIND.exec(rest) ?? []
  return place === undefined ? undefined : [name + place, name, line ?? lineAlone, column]
}

function pathInFolder(written: string, folder: ProjectLocation): string | undefined {
  const path = normalize(written).replace(/^(\.\/)+/, '')
  const isAddress = written.includes('://') || (/^[a-z][a-z\d+.-]*:/i.test(path) && !DRIVE.test(path))
  if (isAddress || path.startsWith('~') || path.split('/').includes('..')) return undefined
  if (!/[^/]\.[a-z][a-z\d]*$/i.test(path)) return undefined
  if (!path.startsWith('/') && !DRIVE.test(path)) return path
  if (folder.kind !== 'wsl') return below(folder.path, path, folder.kind === 'windows')
  return below(folder.linuxPath, path, false) ?? below(folder.uncPath, path, true)
}

function below(root: string, path: string, ignoresCase: boolean): string | undefined {
  const prefix = `${normalize(root).replace(/\/+$/, '')}/`
  const isInside = ignoresCase ? path.toLowerCase().startsWith(prefix.toLowerCase()) : path.startsWith(prefix)
  return isInside ? path.slice(prefix.length) : undefined
}

function normalize(path: string): string {
  return path
    .replaceAll('\\', '/')
    .replace(/^\/(?=[a-z]:)/i, '')
    .replace(/(?!^)\/{2,}/g, '/')
}
