import type { ProjectLocation } from '../../contracts/records/projects/location.ts'

export type FileReference = { start: number; text: string; path: string; line: number; column?: number }

const TOKEN = /[\w@./\\:~-]+/g
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u
const REFERENCE = /^(.+?):([1-9]\d{0,5})(?::([1-9]\d{0,5}))?$/
const DRIVE = /^[a-z]:\//i

/** Finds "src/a.ts:12:5" and the like. Paths come out relative to the folder; those that leave it are no references. */
export function findFileReferences(text: string, folder: ProjectLocation): FileReference[] {
  return [...text.matchAll(TOKEN)].flatMap(({ 0: token, index: start }) => {
    if (LETTER_OR_DIGIT.test(`${text[start - 1] ?? ''}${text[start + token.length] ?? ''}`)) return []
    const [shown, written = '', line, column] = REFERENCE.exec(token.replace(/[:.]+$/, '')) ?? []
    const path = shown && pathInFolder(written, folder)
    return path
      ? [{ start, text: shown, path, line: Number(line), ...(column && { column: Number(column) }) }]
      : []
  })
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
