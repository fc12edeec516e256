import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { readForeignFile } from '../files/readForeignFile.ts'
import type { GitFileChange } from '../../renderer/contracts/records/git/gitStatus.ts'
import { git } from './git.ts'

/**
 * Lines are only counted in this many new files, and not in very large ones, because that would take too
 * long.
 */
const MAX_COUNTED_FILES = 1_000
const MAX_COUNTED_BYTES = 2 * 1024 * 1024

/** Lists new files one by one, instead of their folders. */
export async function listUntracked(folder: string): Promise<string[]> {
  const output = await git(folder, ['ls-files', '--others', '--exclude-standard', '-z'])
  // Git lists a nested repository as a single entry that ends with a slash.
  return output
    .split('\0')
    .filter(Boolean)
    .map((path) => path.replace(/\/$/, ''))
}

/** Counts all lines of new files as added. */
export function countUntracked(folder: string, files: readonly GitFileChange[]): Promise<GitFileChange[]> {
  return Promise.all(
    files.map(async (file, index) => {
      if (index >= MAX_COUNTED_FILES) return file
      return { ...file, insertions: await countLines(join(folder, file.path)) }
    }),
  )
}

async function countLines(place: string): Promise<number> {
  const found = await lstat(place).catch(() => undefined)
  if (!found?.isFile() || found.size > MAX_COUNTED_BYTES) return 0
  const bytes = await readForeignFile(place).catch(() => Buffer.alloc(0))
  if (bytes.length === 0 || bytes.includes(0)) return 0
  let lines = bytes.at(-1) === 10 ? 0 : 1
  for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) lines += 1
  return lines
}
