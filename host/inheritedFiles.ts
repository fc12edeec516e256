import type { StdioOptions } from 'node:child_process'
import { openSync } from 'node:fs'
import { devNull } from 'node:os'

/**
 * File descriptors that child processes would inherit, but must not. Some libraries don't open
 * their files with close-on-exec.
 */
const inherited = new Set<number>()
let nothing: number | undefined

/** Keeps child processes from inheriting a file. Call the returned function once the file is closed. */
export function preventInheritance(file: number): () => void {
  nothing ??= openSync(devNull, 'r+')
  inherited.add(file)
  return () => void inherited.delete(file)
}

/** Replaces files that the program must not inherit with the null device, in its `stdio` option. */
export function withoutInherited(stdio: StdioOptions = 'pipe'): StdioOptions {
  const given = typeof stdio === 'string' ? [stdio, stdio, stdio] : stdio
  const count = Math.max(given.length, ...[...inherited].map((file) => file + 1))
  return Array.from({ length: count }, (_, file) =>
    file < given.length ? given[file] : inherited.has(file) ? nothing : 'ignore',
  )
}
