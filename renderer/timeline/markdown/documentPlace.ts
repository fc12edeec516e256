import { createContext } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { percentDecoded } from '../media/localMediaUrls.ts'

/** Where a Markdown file lies, so that it shows the pictures and opens the files that it names. */
export type DocumentPlace = {
  location: ProjectLocation
  /** Relative to the location, unless it lies outside. */
  path: string
  openFile: (path: string, line?: number) => void
}

/** None for texts that came from elsewhere. */
export const DocumentPlaceContext = createContext<DocumentPlace | undefined>(undefined)

/**
 * The file that a document means, named as the document is. None for web pages, and for what would lead out of the document's
 * project.
 */
export function resolveFromDocument(documentPath: string, address: string): string | undefined {
  if (/^[a-z][a-z\d+.-]*:|^\/\//i.test(address)) return undefined
  const written = address.replace(/[?#].*$/s, '')
  const target = percentDecoded(written) ?? written
  if (!target) return undefined
  // As on a forge, a leading slash means the top of the repository.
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

/** As forges write it: `cart.ts#L12`. */
export function lineOfAddress(address: string): number | undefined {
  const [, line] = /#L(\d+)(?:[C-]|$)/.exec(address) ?? []
  return line === undefined ? undefined : Number(line)
}
