import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { GitFileChange } from '../../renderer/contracts/records/git/gitStatus.ts'
import { git } from './git.ts'

/** Beyond this the figures would take longer than they are worth. */
const MAX_COUNTED_FILES = 1_000
const MAX_COUNTED_BYTES = 2 * 1024 * 1024

/** Every new file by itself, not its folder. All of its lines count as added. */
export async function readUntracked(
  folder: string,
  { withCounts, signal }: { withCounts: boolean; signal?: AbortSignal | undefined },
): Promise<GitFileChange[]> {
  const output = await git(folder, ['ls-files', '--others', '--exclude-standard', '-z'], { signal })
  // A repository inside this one ends with a slash; it is listed as one thing.
  const paths = output
    .split('\0')
    .filter(Boolean)
    .map((path) => path.replace(/\/$/, ''))
  const counted = withCounts ? paths.slice(0, MAX_COUNTED_FILES) : []
  const counts = await Promise.all(counted.map((path) => countLines(join(folder, path))))
  return paths.map((path, index) => {
    return { path, status: '?', staged: false, insertions: counts[index] ?? 0, deletions: 0 }
  })
}

async function countLines(place: string): Promise<number> {
  const found = await lstat(place).catch(() => undefined)
  if (!found?.isFile() || found.size > MAX_COUNTED_BYTES) return 0
  const bytes = await readFile(place).catch(() => Buffer.alloc(0))
  if (bytes.length === 0 || bytes.includes(0)) return 0
  let lines = bytes.at(-1) === 10 ? 0 : 1
  for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) lines += 1
  return lines
}
