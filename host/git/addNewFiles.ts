import type { Stats } from 'node:fs'
import { git, LITERAL } from './git.ts'

/** Repositories with fewer new files need no cache, since reading them again is fast. */
const MANY_FILES = 200
const MOST_REPOSITORIES = 4
/**
 * A file may change twice without getting a new timestamp. So files are only cached if their last change was
 * at least this long ago.
 */
const SETTLED_MS = 2000

/**
 * Overrides a setting with which users refuse to commit files with mixed line endings. The host's private
 * copies must include these files.
 */
export const ANY_LINE_ENDS = ['-c', 'core.safecrlf=false'] as const

type Known = { mark: string; entry: string }

/** Keyed by folder, the most recently used one last: the new files whose contents Git has already stored. */
const knownFiles = new Map<string, ReadonlyMap<string, Known>>()
const underWay = new Map<string, Promise<unknown>>()

/**
 * Adds new files to a private index. Tens of thousands of them, such as packages that aren't ignored yet,
 * take Git ten seconds to read. That is too long for each message, so the ids that Git gave to their contents
 * are cached here.
 */
export async function addNewFiles(...[folder, files, env]: Parameters<typeof add>): Promise<void> {
  if (files.size === 0) return
  // Wait for the folder's previous call, because this one can then use the ids that the other has cached. In
  // parallel, each would take twice as long.
  const own = (underWay.get(folder) ?? Promise.resolve()).then(() => add(folder, files, env))
  const ended = own.catch(() => undefined)
  underWay.set(folder, ended)
  await own.finally(() => {
    if (underWay.get(folder) === ended) underWay.delete(folder)
  })
}

async function add(
  folder: string,
  files: ReadonlyMap<string, Stats>,
  env: { GIT_INDEX_FILE: string },
): Promise<void> {
  const lookedAt = Date.now()
  const before = knownFiles.get(folder)
  const unchanged = new Map<string, Known>()
  for (const [path, stats] of files) {
    const known = before?.get(path)
    if (known?.mark === markOf(stats)) unchanged.set(path, known)
  }
  if (unchanged.size > 0) {
    // `--index-info` expects paths from the top of the repository, while the folder may be a part of it.
    const prefix = (await git(folder, ['rev-parse', '--show-prefix'])).replace(/\n$/, '')
    const input = Array.from(unchanged, ([path, { entry }]) => `${entry}\t${prefix}${path}\0`).join('')
    await git(folder, ['update-index', '-z', '--index-info'], { env, input })
  }
  const others = [...files.keys()].filter((path) => !unchanged.has(path))
  if (others.length > 0) {
    // `--remove` tolerates files that were deleted since they were listed.
    const args = [LITERAL, ...ANY_LINE_ENDS, 'update-index', '--add', '--remove', '-z', '--stdin']
    await git(folder, args, { env, input: others.join('\0') })
  }

  knownFiles.delete(folder)
  if (files.size < MANY_FILES) return
  if (others.length > 0) {
    for (const line of (await git(folder, ['ls-files', '--stage', '-z'], { env })).split('\0')) {
      const [, mode, hash, path = ''] = /^(\d+) (\w+) 0\t(.+)$/s.exec(line) ?? []
      const stats = unchanged.has(path) ? undefined : files.get(path)
      if (stats && stats.ctimeMs < lookedAt - SETTLED_MS)
        unchanged.set(path, { mark: markOf(stats), entry: `${mode} ${hash}` })
    }
  }
  knownFiles.set(folder, unchanged)
  const [oldest] = knownFiles.keys()
  if (knownFiles.size > MOST_REPOSITORIES) knownFiles.delete(oldest!)
}

/**
 * Clears the folder's cache of new files, and returns whether there was one. Call when Git may have deleted
 * the objects of these files, which no commit refers to.
 */
export const forgetNewFiles = (folder: string): boolean => knownFiles.delete(folder)

const markOf = ({ ino, mode, size, mtimeMs, ctimeMs }: Stats) => [ino, mode, size, mtimeMs, ctimeMs].join(' ')
