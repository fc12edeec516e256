import { join } from 'node:path'
import { decodeLines } from '../files/textEncoding.ts'
import type { GitResult } from './git.ts'

/*
 * The names of files may be in any encoding. These functions keep them as strings with one character for each
 * byte. Only `readablePath` returns the name that users know.
 */

/** Splits the output of a command that was run with `-z`. */
export const readPaths = ({ output }: GitResult): string[] =>
  output.toString('latin1').split('\0').filter(Boolean)

/** Joins paths for a command that reads them from its input. */
export const joinPaths = (paths: readonly string[]): Buffer => Buffer.from(paths.join('\0'), 'latin1')

export const pathBytes = (path: string): string => Buffer.from(path).toString('latin1')

export const readablePath = (path: string): string => decodeLines(Buffer.from(path, 'latin1'))

export const placeOf = (root: string, path: string): Buffer =>
  Buffer.concat([Buffer.from(join(root, '/')), Buffer.from(path, 'latin1')])
