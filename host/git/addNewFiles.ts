import type { Stats } from 'node:fs'
import { git, LITERAL } from './git.ts'

/** A repository with fewer new files is read anew in no time. */
const MANY_FILES = 200
const MOST_REPOSITORIES = 4
/** What was written at about the time of the look may change again without a trace in the file's times. */
const SETTLED_MS = 2000

/** With this setting, users keep mixed ones out of their commits. What is only kept for them has to be taken all the same. */
export const ANY_LINE_ENDS = ['-c', 'core.safecrlf=false'] as const

type Known = { mark: string; entry: string }

/** By folder, with the one that was used last at the end. */
const knownFiles = new Map<string, ReadonlyMap<string, Known>>()
const underWay = new Map<string, Promise<unknown>>()

/**
 * Puts new files into a private index. Git knows no new file from the last time, and reading ten thousands, such as
 * packages that nobody has ignored yet, takes ten seconds: too long for each message.
 */
export async function addNewFiles(...[folder, files, env]: Parameters<typeof add>): Promise<void> {
  if (files.size === 0) return
  // Who looks meanwhile waits for what the first look finds out: side by side, each would take twice as long.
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
    // This form alone takes paths from the top of the repository, which the folder may lie in.
    const prefix = (await git(folder, ['rev-parse', '--show-prefix'])).replace(/\n$/, '')
    const input = Array.from(unchanged, ([path, { entry }]) => `${entry}\t${prefix}${path}\0`).join('')
    await git(folder, ['update-index', '-z', '--index-info'], { env, input })
  }
  const others = [...files.keys()].filter((path) => !unchanged.has(path))
  if (others.length > 0) {
    // Some have gone since they were listed.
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

/** Whether anything was known. What nothing refers to is cleaned away by git some day. */
export const forgetNewFiles = (folder: string): boolean => knownFiles.delete(folder)

const markOf = ({ ino, mode, size, mtimeMs, ctimeMs }: Stats) => [ino, mode, size, mtimeMs, ctimeMs].join(' ')
