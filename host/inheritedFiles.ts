import type { StdioOptions } from 'node:child_process'
import { openSync } from 'node:fs'
import { devNull } from 'node:os'

/** What is open here for this process alone, and yet goes to all that it starts: not every library forbids that. */
const inherited = new Set<number>()
let nothing: number | undefined

/** The answer tells that the file is closed. */
export function keepFromPrograms(file: number): () => void {
  nothing ??= openSync(devNull, 'r+')
  inherited.add(file)
  return () => void inherited.delete(file)
}

/** Gives a program nothing in the places of those files. */
export function withoutInherited(stdio: StdioOptions = 'pipe'): StdioOptions {
  const given = typeof stdio === 'string' ? [stdio, stdio, stdio] : stdio
  const count = Math.max(given.length, ...[...inherited].map((file) => file + 1))
  return Array.from({ length: count }, (_, file) =>
    file < given.length ? given[file] : inherited.has(file) ? nothing : 'ignore',
  )
}
