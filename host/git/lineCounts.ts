import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from './git.ts'

export type LineCounts = ReadonlyMap<string, { insertions: number; deletions: number }>

/** Beyond this the figures would take longer than they are worth. */
const MAX_COUNTED_FILES = 1_000
const MAX_COUNTED_BYTES = 2 * 1024 * 1024

/** How many lines changed in each file, by its path in the folder. */
export async function countChangedLines(
  folder: string,
  options: { staged: boolean; signal?: AbortSignal | undefined },
): Promise<LineCounts> {
  const { staged, signal } = options
  const args = ['diff', '--numstat', '-z', '--relative', '--find-renames', '--no-ext-diff', '--no-textconv']
  const output = await git(folder, staged ? [...args, '--cached'] : args, { signal })
  return parseNumstat(output)
}

export function parseNumstat(output: string): LineCounts {
  const counts = new Map<string, { insertions: number; deletions: number }>()
  const records = output.split('\0')
  for (let index = 0; index < records.length; index += 1) {
    const [, insertions, deletions, ownPath] = /^(\d+|-)\t(\d+|-)\t(.*)$/s.exec(records[index]!) ?? []
    if (ownPath === undefined) continue
    // A rename leaves the path empty and puts the old and the new one behind it.
    const path = ownPath === '' ? records[(index += 2)]! : ownPath
    // Binary files have hyphens in place of numbers.
    counts.set(path, { insertions: Number(insertions) || 0, deletions: Number(deletions) || 0 })
  }
  return counts
}

/** Git says nothing about the lines of files that it doesn't follow yet. */
export async function countLinesOfFiles(folder: string, paths: readonly string[]): Promise<LineCounts> {
  const counts = new Map<string, { insertions: number; deletions: number }>()
  const count = async (path: string) => {
    const found = await lstat(join(folder, path)).catch(() => undefined)
    if (!found?.isFile() || found.size > MAX_COUNTED_BYTES) return
    const insertions = countLines(await readFile(join(folder, path)).catch(() => Buffer.alloc(0)))
    counts.set(path, { insertions, deletions: 0 })
  }
  await Promise.all(paths.slice(0, MAX_COUNTED_FILES).map(count))
  return counts
}

function countLines(bytes: Buffer): number {
  if (bytes.length === 0 || bytes.includes(0)) return 0
  let lines = bytes.at(-1) === 10 ? 0 : 1
  for (let at = bytes.indexOf(10); at >= 0; at = bytes.indexOf(10, at + 1)) lines += 1
  return lines
}
