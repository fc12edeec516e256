import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { git } from '../git/git.ts'
import { findRepository } from '../git/repository.ts'

type Options = {
  /** Leaves out files that Git ignores. */
  useIgnoreFiles: boolean
  isExcluded: (path: string) => boolean
  signal?: AbortSignal | undefined
}

/** Keeps searches fast in huge folders, such as a home folder. Files near the top are listed first. */
const MAX_FILES = 200_000

/**
 * Lists all files below a folder. Uses `git ls-files` for repositories, which is much
 * faster than reading the folders.
 */
export async function listFiles(folder: string, options: Options): Promise<string[]> {
  const files: string[] = []
  let waiting = ['']
  while (waiting.length > 0 && files.length < MAX_FILES && !options.signal?.aborted) {
    const levels = await Promise.all(waiting.map((path) => listPart(folder, path, options)))
    waiting = []
    for (const part of levels) {
      // `push(...files)` would overflow the stack for long lists.
      for (const path of part.files) if (!options.isExcluded(path)) files.push(path)
      waiting.push(...part.folders.filter((path) => !options.isExcluded(path)))
    }
  }
  return files
}

type Part = { files: string[]; folders: string[] }

async function listPart(folder: string, path: string, options: Options): Promise<Part> {
  const place = join(folder, path)
  const below = (name: string) => (path === '' ? name : `${path}/${name}`)
  const found = await readdir(place, { withFileTypes: true }).catch(() => [])
  const isRoot = found.some(({ name }) => name === '.git')
  const root = isRoot ? place : path === '' ? (await findRepository(place))?.root : undefined
  const listed =
    options.useIgnoreFiles && root !== undefined
      ? // If Git is missing or rejects a folder owned by another user, read the folder instead.
        await listFollowed(place, root, options).catch(() => undefined)
      : undefined
  if (listed) return { files: listed.files.map(below), folders: listed.folders.map(below) }
  return {
    files: found.filter((entry) => !entry.isDirectory()).map(({ name }) => below(name)),
    folders: found
      .filter((entry) => entry.isDirectory() && entry.name !== '.git')
      .map(({ name }) => below(name)),
  }
}

async function listFollowed(place: string, root: string, options: Options): Promise<Part> {
  const [listed, submodules] = await Promise.all([
    git(place, ['ls-files', '--cached', '--others', '--exclude-standard', '-z'], options),
    existsSync(join(root, '.gitmodules')) ? listSubmodules(place, options) : new Set<string>(),
  ])
  const paths = listed.split('\0').filter(Boolean)
  const isFile = (name: string) => !name.endsWith('/') && !submodules.has(name)
  return {
    files: paths.filter(isFile),
    // Git lists a nested repository as a single folder, so the caller has to list its files separately.
    folders: paths.filter((name) => !isFile(name)).map((name) => name.replace(/\/$/, '')),
  }
}

/** Returns the submodules, which `git ls-files` otherwise prints like files. */
async function listSubmodules(place: string, { signal }: Options): Promise<ReadonlySet<string>> {
  const entries = (await git(place, ['ls-files', '--stage', '-z'], { signal })).split('\0')
  return new Set(entries.flatMap((entry) => /^160000 [^\t]*\t([\s\S]+)$/.exec(entry)?.[1] ?? []))
}
