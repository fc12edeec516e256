import { createContext } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { percentDecoded } from '../media/localMediaUrls.ts'

/** Where a Markdown file is, so that its pictures and its links to files work. */
export type DocumentPlace = {
  location: ProjectLocation
  /** The file's path. Relative to the location, unless the file is outside of it. */
  path: string
  openFile: (path: string, line?: number) => void
}

/** Where the displayed Markdown file is. Undefined for texts that don't come from a file. */
export const DocumentPlaceContext = createContext<DocumentPlace | undefined>(undefined)

/**
 * Returns the path of the file to which a link or picture in a document refers. Like `documentPath`, it is
 * usually relative to the project's folder. Undefined for web pages, and for paths that lead out of the
 * project.
 */
export function resolveFromDocument(documentPath: string, address: string): string | undefined {
  if (/^[a-z][a-z\d+.-]*:|^\/\//i.test(address)) return undefined
  const written = address.replace(/[?#].*$/s, '')
  const target = percentDecoded(written) ?? written
  if (!target) return undefined
  // A leading slash means the project's folder, as it does on websites that host repositories.
  const from = target.startsWith('/') ? [] : documentPath.split(/[/\\]/).slice(0, -1)
  const path: string[] = []
  for (const segment of [...from, ...target.split('/')]) {
    if (segment === '..' && path.length === 0) return undefined
    if (segment === '..') path.pop()
    else if (segment && segment !== '.') path.push(segment)
  }
  if (path.length === 0) return undefined
  return (documentPath.startsWith('/') ? '/' : '') + path.join('/')
}

/** Reads the line number in an address such as `cart.ts#L12`. */
export function lineOfAddress(address: string): number | undefined {
  const [, line] = /#L(\d+)(?:[C-]|$)/.exec(address) ?? []
  return line === undefined ? undefined : Number(line)
}
