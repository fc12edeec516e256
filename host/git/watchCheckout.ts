import { existsSync, lstatSync, type Stats } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { watch, type FSWatcher } from 'chokidar'
import { foldPath } from '../files/hostPath.ts'
import { listIgnoredFolders } from './ignoredFolders.ts'
import { listLinks } from './keepSubmoduleCommits.ts'
import { findRepository, headReflogOf } from './repository.ts'

/**
 * What has changed:
 * - `files`: something in the folder.
 * - `git`: a commit, or what is staged.
 * - `branches`: something that all checkouts of the repository share.
 */
export type CheckoutChange = 'files' | 'git' | 'branches'

export type FileChange = 'created' | 'changed' | 'deleted'

const FILE_CHANGES: Partial<Record<string, FileChange>> = {
  add: 'created',
  change: 'changed',
  unlink: 'deleted',
}

type Options = {
  withBranches: boolean
  /** Called once, when the watch starts. */
  ignoredFolders(): Promise<string[]>
  /** `at` is the time of the change, as returned by `performance.now()`. Defaults to now. */
  changed(what: CheckoutChange, at?: number): void
  fileChanged?(path: string, how: FileChange): void
  /**
   * Called if some changes can't be watched. Only called once, although a system that runs out of watches
   * reports an error for every folder.
   */
  failed(reason: string): void
}

export type CheckoutWatch = {
  /** Whether commits are reported. False if there was no repository when the watch started. */
  seesCommits: boolean
  /**
   * Whether there are submodules. The watcher doesn't report what is staged in them, nor commits in
   * submodules inside them.
   */
  readonly hasSubmodules: boolean
  /**
   * Resolves once the watcher reports every change. Before that, it may miss some. Takes long for a large
   * folder.
   */
  complete: Promise<unknown>
  close(): Promise<void>
}

/** Files and folders that are never watched, even if no ignore file lists them. */
const SKIPPED = new Set(['.git', 'node_modules', '.venv', '__pycache__', '.DS_Store'])
const LOOK_AGAIN_MS = 1_000

/**
 * Watches a checkout for changes. Ignored folders are left out, because they contain most
 * files and change most often.
 */
export async function watchCheckout(folder: string, options: Options): Promise<CheckoutWatch> {
  // Call `ignoredFolders` immediately, without waiting for `findRepository`: it reads the Git status, and
  // callers that need the status at the same time then get this result, instead of running Git again.
  const [ignoredFolders, repository] = await Promise.all([options.ignoredFolders(), findRepository(folder)])
  const watchers: FSWatcher[] = []
  const beginnings: Promise<void>[] = []
  let hasFailed = false
  function start(
    paths: string | string[],
    what: CheckoutChange,
    ignored: (path: string, stats?: Stats) => boolean,
  ): FSWatcher {
    const watcher = watch(paths, { ignoreInitial: true, followSymlinks: false, ignored })
    watcher.on('all', () => options.changed(what))
    beginnings.push(
      new Promise((resolve) => {
        watcher.once('ready', () => {
          // The initial scan takes a while, and reports no changes. Report the last
          // one that it may have missed.
          options.changed(what === 'branches' ? what : 'git', lastChangeIn(watcher, folder))
          resolve()
        })
      }),
    )
    watcher.on('error', (error) => {
      const { code, path } = error as NodeJS.ErrnoException
      // Ignore errors about folders that Git can't read either, such as a container's data.
      if (code === 'EACCES' && path !== folder) return
      if (!hasFailed) options.failed(error instanceof Error ? error.message : String(error))
      hasFailed = true
    })
    watchers.push(watcher)
    return watcher
  }

  const ignored = new Set(ignoredFolders)
  // The names of all files that the watcher has seen, to recognise them after they were deleted. Starts with
  // the folder's own name, which the system reports if the folder is moved.
  const names = new Set([foldPath(basename(folder))])
  const files = start(folder, 'files', (path, stats) => {
    if (relative(folder, path) === '') return false
    const name = basename(path)
    if (SKIPPED.has(name) || ignored.has(relative(folder, path))) return true
    // Ignore unknown files that no longer exist, such as the temporary files of `sed -i`. The watcher would
    // check all other files in the folder for each of them, which takes a minute after an edit of a thousand
    // files.
    //
    // Known names are compared without case, because the system may report a deleted file with the spelling
    // that was used to delete it.
    const known = foldPath(name)
    if (!names.has(known) && !stats && !lstatSync(path, { throwIfNoEntry: false })) return true
    names.add(known)
    return false
  })
  files.on('all', (event, path) => {
    const how = FILE_CHANGES[event]
    if (how) options.fileChanged?.(path, how)
  })
  // Notice when the `.git` folder itself is moved. The watcher above ignores this folder, and the ones below
  // only watch files inside it, so they don't report this.
  files.on('raw', (event: string, name: string | null) => {
    if (event === 'rename' && name === '.git') options.changed('branches')
  })
  let lookAgain: NodeJS.Timeout | undefined
  let hasSubmodules = false
  const watchedMoves = new Set<string>()
  async function watchSubmodules(): Promise<void> {
    hasSubmodules = repository !== undefined && existsSync(join(repository.root, '.gitmodules'))
    if (!hasSubmodules) return
    const moves = await listSubmoduleMoves(folder).catch(() => [])
    const fresh = moves.filter((path) => !watchedMoves.has(path))
    for (const path of fresh) watchedMoves.add(path)
    if (fresh.length > 0 && !files.closed) start(fresh, 'git', () => false)
  }
  await watchSubmodules()
  if (repository) {
    const { gitDir, commonDir } = repository
    const isLock = (path: string) => path.endsWith('.lock')
    start(
      ['HEAD', 'index', 'MERGE_HEAD'].map((name) => join(gitDir, name)),
      'git',
      isLock,
    )
    if (options.withBranches) {
      const shared = ['refs', 'packed-refs', 'reftable', 'config'].map((name) => join(commonDir, name))
      // Ignore this folder, in which the host stores its own checkpoints.
      const own = join(commonDir, 'refs', 'quorvane')
      // Compare resolved paths, because the watcher uses slashes on Windows.
      start(shared, 'branches', (path) => !relative(own, path) || isLock(path))
    }
    // Look again for ignored folders and submodules. The first build of a project creates such folders while
    // the watch is running, and submodules may be added at any time.
    files.on('all', (event, path) => {
      if (event !== 'addDir' && basename(path) !== '.gitmodules') return
      lookAgain ??= setTimeout(async () => {
        const present = await listIgnoredFolders(folder).catch(() => [])
        const fresh = present.filter((path) => !ignored.has(path))
        for (const path of fresh) ignored.add(path)
        if (!files.closed) files.unwatch(fresh.map((path) => join(folder, path)))
        lookAgain = undefined
        await watchSubmodules()
      }, LOOK_AGAIN_MS)
    })
  }
  return {
    seesCommits: repository !== undefined,
    get hasSubmodules() {
      return hasSubmodules
    },
    complete: Promise.all(beginnings),
    async close() {
      clearTimeout(lookAgain)
      await Promise.all(watchers.map((watcher) => watcher.close()))
    },
  }
}

async function listSubmoduleMoves(folder: string): Promise<string[]> {
  const moves = await Promise.all((await listLinks(folder)).map((path) => headReflogOf(join(folder, path))))
  return moves.filter((path) => path !== undefined)
}

/**
 * Up to this number of files, comparing their timestamps is faster than reading everything from Git again.
 */
const MAX_DATED_FILES = 2_000
/** The times of files may lag behind by one tick of the system's clock. */
const TICK_MS = 20
/** Some file systems store times with a precision of two seconds. */
const COARSE_TICK_MS = 2_000

/** Returns when a watched file last changed, as a time of `performance.now()`. */
function lastChangeIn(watcher: FSWatcher, folder: string): number {
  const now = performance.now()
  const paths = Object.entries(watcher.getWatched()).flatMap(([parent, names]) =>
    // Leave out the parent folder. The watcher lists it as well, but only changes inside `folder` matter.
    parent === dirname(folder) ? [] : [parent, ...names.map((name) => join(parent, name))],
  )
  if (paths.length > MAX_DATED_FILES || !existsSync(folder)) return now
  const times = paths.map((path) => {
    // Deleted files have no time, but deleting one changes the time of its folder, which is in `paths`, too.
    const changed = lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0
    return changed + (changed % 1_000 === 0 ? COARSE_TICK_MS : TICK_MS)
  })
  return Math.min(now, Math.max(...times) - Date.now() + now)
}
